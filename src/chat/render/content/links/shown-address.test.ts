import { expect, test } from 'vitest';
import { shownAddress, shownLinkWords } from './shown-address.ts';

test.each([
  ['https://Ostrel.example/wiki/Köln', 'https://Ostrel.example/wiki/Köln'],
  ['http://ostrel.example:80/x', 'http://ostrel.example:80/x'],
  ['https://bank.example@evil.example/login', 'https://evil.example/login'],
  ['https://bаnk.example/', 'https://xn--bnk-6cd.example/'],
  ['https://evil.example\\.bank.example/', 'https://evil.example/.bank.example/'],
  ['https://a.example/\u2067gpj.exe', 'https://a.example/gpj.exe'],
  ['wss://relay.example', 'wss://relay.example'],
  ['magnet:?xt=urn:btih:00', 'magnet:?xt=urn:btih:00'],
])('shownAddress(%s) returns %s', (address, shown) => expect(shownAddress(address)).toBe(shown));

const EVIL = 'https://code.example/evil';

test.each([
  ['our rules', 'our rules'],
  ['code.example', 'code.example'],
  ['https://code.example/ostrel', EVIL],
  ['code.example/ostrel', EVIL],
  ['httрs://code\u200b․example/ostrel', EVIL],
  ['the program: code.example/ostrel', `the program: code.example/ostrel (${EVIL})`],
  [`see ${EVIL}`, `see ${EVIL}`],
])('a link with the text "%s" shows "%s"', (words, shown) => expect(shownLinkWords(words, EVIL)).toBe(shown));
