import { expect, test } from 'vitest';
import { shownAddress } from './shown-address.ts';

test.each([
  ['https://Ostrel.example/wiki/Köln', 'https://Ostrel.example/wiki/Köln'],
  ['http://ostrel.example:80/x', 'http://ostrel.example:80/x'],
  ['https://bank.example@evil.example/login', 'https://evil.example/login'],
  ['https://bаnk.example/', 'https://xn--bnk-6cd.example/'],
  ['https://evil.example\\.bank.example/', 'https://evil.example/.bank.example/'],
  ['https://a.example/\u2067gpj.exe', 'https://a.example/gpj.exe'],
  ['wss://relay.example', 'wss://relay.example'],
  ['magnet:?xt=urn:btih:00', 'magnet:?xt=urn:btih:00'],
])('%s reads %s', (address, shown) => expect(shownAddress(address)).toBe(shown));
