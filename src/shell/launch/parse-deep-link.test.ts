import { expect, test } from 'vitest';
import { PUBLIC_WEB_ORIGIN } from '#src/core/config/web-origin.ts';
import { parseDeepLink } from './parse-deep-link.ts';

const HOST = PUBLIC_WEB_ORIGIN.slice('https://'.length);

test.each([
  ['ostrel://open/dm', '/dm'],
  ['ostrel://open//other.example', undefined],
  ['ostrel://open/\\other.example', undefined],
  ['ostrel://opened', undefined],
  [`https://${HOST}/c/x/all?a=1#b`, '/c/x/all?a=1#b'],
  [`HTTPS://${HOST.toUpperCase()}/dm`, '/dm'],
  [`https://${HOST}/`, undefined],
  [`https://${HOST}//other.example`, undefined],
  [`http://${HOST}/dm`, undefined],
  [`https://${HOST}.other.example/dm`, undefined],
  ['no link', undefined],
  [undefined, undefined],
])('parseDeepLink for %s returns %s', (link, path) => expect(parseDeepLink(link)).toBe(path));
