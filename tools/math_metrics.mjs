#!/usr/bin/env node
// Writes what TeX knows of its fonts and the font files don't say. The tables are those of
// Debian's package libjs-katex:
//
//     tools/math_metrics.mjs > src/math/font_metrics.inc
import {readFileSync} from 'node:fs';

const file = '/usr/share/javascript/katex/katex.mjs';
const text = readFileSync(file, 'utf8');
const table = name => {
  const found = text.match(new RegExp(`^var ${name} = (\\{[^]*?^\\});`, 'm'));
  if (!found) throw Error(`${file} has no table ${name}`);
  return eval(`(${found[1]})`);
};
const number = value => String(+value.toFixed(5));

// In the order of the enum `Font`.
const fonts = [
  'Main-Regular', 'Main-Bold', 'Main-Italic', 'Main-BoldItalic', 'Math-Italic', 'Math-BoldItalic', 'AMS-Regular',
  'Caligraphic-Regular', 'Fraktur-Regular', 'SansSerif-Regular', 'Typewriter-Regular',
  'Size1-Regular', 'Size2-Regular', 'Size3-Regular', 'Size4-Regular'];
const metrics = table('fontMetricsData');
console.log('// Written by tools/math_metrics.mjs from the tables of KaTeX (see font_metrics.LICENSE).');
console.log('\n// Character, depth, height, italic correction and skew, by font.');
for (const font of fonts) {
  console.log(`constexpr CharMetrics ${font.toLowerCase().replace('-', '_')}[] = {`);
  let line = '   ';
  for (const [character, values] of Object.entries(metrics[font])) {
    const entry = ` {${[character, ...values.slice(0, 4).map(number)].join(', ')}},`;
    if (line.length + entry.length > 100) {
      console.log(line);
      line = '   ';
    }
    line += entry;
  }
  console.log(`${line}\n};`);
}
console.log('constexpr std::span<const CharMetrics> char_metrics[] = {');
for (const font of fonts) console.log(`    ${font.toLowerCase().replace('-', '_')},`);
console.log('};');

// Each constant in em of its own size, which becomes one of the text's here.
const sizes = [1, 0.7, 0.5];
const members = {
  x_height: 'xHeight', quad: 'quad', axis: 'axisHeight', rule: 'defaultRuleThickness',
  num1: 'num1', num2: 'num2', num3: 'num3', denom1: 'denom1', denom2: 'denom2',
  sup1: 'sup1', sup2: 'sup2', sup3: 'sup3', sub1: 'sub1', sub2: 'sub2',
  sup_drop: 'supDrop', sub_drop: 'subDrop', delim1: 'delim1', delim2: 'delim2',
  upper_gap: 'bigOpSpacing1', lower_gap: 'bigOpSpacing2', upper_rise: 'bigOpSpacing3',
  lower_drop: 'bigOpSpacing4', outer_gap: 'bigOpSpacing5'};
const constants = table('sigmasAndXis');
console.log('\n// For text, scripts, and scripts of scripts.');
console.log('constexpr MathConstants constants_by_size[] = {');
sizes.forEach((size, i) => {
  const entries = Object.entries(members).map(
    ([member, name]) => `.${member} = ${number(constants[name][i] * size)}`);
  const lines = [];
  while (entries.length > 0) lines.push(entries.splice(0, 5).join(', '));
  console.log(`    {${lines.join(',\n     ')}},`);
});
console.log('};');
