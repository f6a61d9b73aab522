import { expect, test } from 'vitest';
import { faviconCandidates } from './media-server-label.tsx';

test.each([
  ['https://files.cat.example/up', ['https://files.cat.example/favicon.ico', 'https://cat.example/favicon.ico']],
  ['http://cat.example:8080', ['http://cat.example:8080/favicon.ico']],
  ['https://192.168.0.7', ['https://192.168.0.7/favicon.ico']],
  ['https://[::1]/', ['https://[::1]/favicon.ico']],
  ['no address', []],
])('faviconCandidates for %s', (url, icons) => expect(faviconCandidates(url)).toEqual(icons));
