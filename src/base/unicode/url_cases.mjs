#!/usr/bin/env node
// Makes the URLs of url_test.cc and what a browser makes of them:
//
//     ./url_cases.mjs > url_cases.txt
//
// Each line is a JSON array: the text, its base or null, and null where that is no URL, else
// its serialisation, user name, password, host and path. The first cases are chosen, the others
// made of pieces at random; `./url_cases.mjs SEED COUNT` makes others.
const [seed = '7', count = '500'] = process.argv.slice(2);

const bases = [
  null, 'http://user:pw@example.org:81/a/b/c?q#f', 'https://example.org', 'file:///C:/a/b?q',
  'file://server/share/x', 'file:///a/b', 'mailto:a@b', 'app://Host/x/y?z', 'app:/x', 'app://host'];

const hosts = [
  'example.org', 'EXAMPLE.org.', 'a..b', '.', '-a-.b_c', 'ab--c.de', 'xn--', 'xn--e1afmkfd.org', 'XN--E1AFMKFD',
  'xn--a', 'xn--zca.de', 'faß.de', 'ПРИМЕР.org', 'пример。рф', 'ｅｘａｍｐｌｅ．org', '☃.net', '日本語.jp',
  'a\u00ADb', '\u00AD', 'a\u200Bb', 'a\u200Db', 'क्\u200Dष.in', '\u05D0a.org', '\u05D0\u05D1.org',
  '\u0301a.org', 'a%2Eb', 'a%2fb', 'a%00b', 'a%', 'a%zz', '%D0%BF%D1%80', '%ff', 'a b', 'a^b', 'a|b', 'a<b',
  'a*b!$&\'()+,;=~', '`{}"', 'a\u007Fb', 'a\u2488b', '≠.org', 'a\uFFFDb', '１２７.0.0.1', '127.0.0.1', '127.1', '0x7f.1', '017.0.0.1', '1.2.3',
  '1.2.3.4.', '1.2.3.4..', '1.2.3.4.5', '256.1.1.1', '1.256', '1.1.65536', '1.16777216', '4294967295', '4294967296',
  '99999999999999999999999', '0x', '0X1F', '0xg', '1.0x', '09', '08.1', '1..2', 'a.1', 'a.0x1', 'a.1b', '+1', '1.2.3.4a',
  '[::1]', '[::]', '[1::]', '[::1', '[]', '[1]', '[1:2:3:4:5:6:7:8]', '[1:2:3:4:5:6:7::]', '[1::3:4:5:6:7:8]',
  '[1:2:3:4:5:6:7::8]', '[1::2::3]', '[:1:2:3:4:5:6:7]', '[1:2:3:4:5:6:7:]', '[:::]', '[1:0:0:2:0:0:0:3]', '[1:0:0:2:3:0:0:4]',
  '[1:0:2:3:4:5:6:7]', '[0:0:0:0:0:0:0:0]', '[00001::]', '[ABCD::ef01]', '[::ffff:1.2.3.4]', '[::1.2.3]', '[::01.2.3.4]', '[::1.2.3.256]',
  '[1.2.3.4::]', '[1:2:3:4:5:6:7:1.2.3.4]', '[1:2:3:4:5:6:1.2.3.4]', '[::1.2.3.4:5]', '[::%31]', '[fe80::1%25eth0]', '[::g]', '[::1]a', 'a[::1]', ''];

const chosen = [
  ...hosts.flatMap(host => [[`http://${host}/`, null], [`app://${host}/`, null]]),
  ...['C|/x', '/C|/x', '//C|/x', '///C:/../..', 'C:', '/C|', '//server/C|/x', '//localhost/x', 'C|a', 'c:\\x\\..\\..', '/', '..', '', '?', '#', '//', '////x',
    '//user@host/', '//host:80/', 'file:', 'file:x', 'file:/x', 'file:C|/y', 'file:?x'].flatMap(
    text => [[text, 'file:///D:/a/b?q'], [text, 'file://server/a/b'], ['file:' + text, null]]),
  ...bases.slice(1).flatMap(base => ['', '.', '..', './', '../../../x', 'x', '/x', '//x', '///x', '\\x', '\\\\x', '?', '?x', '#', '#x', 'x?y#z',
    'http:x', 'https:x', 'http:/x', 'http:', 'app:x', 'app:', ':x', '1:x', 'x:y', ' \n x\ty ', '%2e%2E/x', '.%2e', '/.//x', '/..//x'].map(
    text => [text, base])),
];

// Numerical Recipes' generator: the same cases everywhere.
let state = Number(seed);
const below = limit => {
  state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
  return Math.floor(state / 2 ** 32 * limit);
};
const pick = list => list[below(list.length)];
const pieces = [
  'http', 'https:', 'app:', 'file:', 'ws', ':', ':', '/', '/', '//', '\\', '?', '#', '@', '.', '..', '%2e', '%', '%zz', '80', ':443', ':65536', ':080',
  'a', 'B', 'host', 'x.y', 'é', 'ж', '😀', ' ', '\t', '\n', '"', '\'', '`', '<', '>', '{', '}', '|', '[', ']', '=', '&', '+', ',', ';', '~', '\u0001', '\u007F', 'C|', 'c:'];
const random = () => {
  const start = pick(['', '', 'http://', 'https://', 'HTTP:', 'app://', 'app:', 'file:', 'ftp://u:p@', 'wss://']);
  let text = start + (start.endsWith('//') && below(2) ? pick(hosts) : '');
  for (let left = below(8); left > 0; --left) text += pick(pieces);
  return [text, pick(bases)];
};

// Where Node 20 leaves the standard: it takes any text with a "#" for one relative to "mailto:",
// loses the slash of a ".." at the root of other schemes, and forgives names that mix Hebrew with
// signs. It also leaves "^" in paths as it is, so that no path here has one.
const isNodesOwn = (text, base, url) => (base === 'mailto:a@b' && /[^\s][^]*#/.test(text)) ||
  /^[a-z]+:(\/\/[^/]*)?(?![^#?])/.test(url?.href) || /xn--4dbc\.[^/:]*org[^/:]/.test(url?.host);

const cases = [...chosen, ...Array.from({ length: Number(count) }, random)];
for (const [text, base] of cases) {
  let url = null;
  try {
    url = new URL(text, base ?? undefined);
  } catch { /* That is an answer, too. */ }
  if (isNodesOwn(text, base, url)) continue;
  const parts = url && [url.href, url.username, url.password, url.hostname, url.pathname];
  console.log(JSON.stringify([text, base, parts]));
}
