#!/usr/bin/env node
// Makes the formulas of layout_test.cc and how large Debian's libjs-katex makes them:
//
//     ./formula_sizes.mjs > formula_sizes.txt
//
// Each line has the height and the depth in a line of its own, both in a text, and the formula.
import {createRequire} from 'node:module';

const katex = createRequire(import.meta.url)('/usr/share/javascript/katex/katex.js');

const formulas = String.raw`
x
x^2
x_i
x_i^2
x_{i_j}^{a^b}
x^{2^{2^2}}
{x}^2
{ab}^2
(a+b)^2
a'
a''^2
f'_i
_2
\frac{a}{b}
\frac{a^2}{b_1}
\frac{x}{y}^2
\dfrac12
\tfrac12
\frac{\frac{a}{b}}{c}
\frac{\sum_i x_i}{n}
x^\frac12
a^{\frac{b^c}{d}}
\binom{n}{k}
\sqrt{x}
\sqrt{x}^2
\sqrt{x^2+y^2}
\sqrt{\frac{a}{b}}
\sqrt[3]{x}
\sqrt{\sqrt{\sqrt{x}}}
x^{\sqrt{y}}
\sum
\sum_{i=0}^n i
\sum\nolimits_i^n
\prod_{i=1}^n\left(1+\frac{1}{i}\right)
\coprod_i^j
\int_a^b f
\oint
\iint
\lim_{x\to0} f(x)
\lim\limits_{x} y
\limsup_{n\to\infty} a_n
\sin^2 x
\operatorname{rank} A
\hat{x}
\hat{x}^2
\hat{ab}
\hat{f}_i^2
\tilde{A}
\vec{A}_{ij}
\bar{x}_n
\dot{x}
\ddot{x}
\overline{ab}
\overline{x}^2
\underline{\overline{x}}
\left(x\right)
\left(\frac{a}{b}\right)
\left(\frac xy\right)_i^j
\left(\sum_{i=1}^n x_i\right)^2
\left[\frac{\frac ab}{\frac cd}\right]
\left(\frac{\frac{\frac ab}{c}}{\frac{\frac ab}{c}}\right)
\left\{\frac{\frac{\frac ab}{c}}{\frac{\frac ab}{c}}\right\}
\left\lfloor\frac{\frac{\frac ab}{c}}{\frac{\frac ab}{c}}\right\rceil
\left\langle\frac{\frac{\frac ab}{c}}{\frac{\frac ab}{c}}\right\rangle
\left|\frac{a}{b}\right|
\left. \frac{df}{dx} \right|_{x=0}
\left\|x\right\|^2
\big( x \Big)
\big| x
\text{abc gj}
\mathbb{R}^n
\mathcal{L}
\mathfrak{g}
\mathbf{A}^T
\boldsymbol{\alpha}
x \neq y
\cdots
a \bmod b
a \pmod{n}
\frac{1}{\sqrt{2\pi\sigma^2}} e^{-\frac{(x-\mu)^2}{2\sigma^2}}
\hat{\beta} = (X^T X)^{-1} X^T y
\sum_{k=1}^{\infty} \frac{1}{k^2} = \frac{\pi^2}{6}
∑ x ∈ A`.trim().split('\n');

for (const formula of formulas) {
  const sizes = [true, false].flatMap(displayMode => {
    const {height, depth} = katex.__renderToDomTree(formula, {displayMode, output: 'html', strict: false});
    return [height, depth].map(size => size.toFixed(4));
  });
  console.log([...sizes, formula].join(' '));
}
