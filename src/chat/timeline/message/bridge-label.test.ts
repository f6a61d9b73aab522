import { expect, test } from 'vitest';
import { bridgedLabelOf } from './bridge-label.ts';

const proxy = (source: string, protocol?: string) => ['proxy', source, ...(protocol === undefined ? [] : [protocol])];

test.each([
  [
    'a protocol by its name',
    [proxy('https://social.example/1', ' ActivityPub ')],
    'ActivityPub https://social.example/1',
  ],
  ['an unknown protocol as it is', [proxy('urn:thing', 'gopher')], 'gopher undefined'],
  [
    'a web page by its host',
    [proxy('https://WWW.Forum.example/t/1', 'web')],
    'forum.example https://www.forum.example/t/1',
  ],
  [
    'a known chat by its name',
    [proxy('https://discord.com/channels/1', 'web')],
    'Discord https://discord.com/channels/1',
  ],
  ['the next one after a page without an address', [proxy('nowhere', 'web'), proxy('x', 'rss')], 'RSS undefined'],
  ['no link that would run something', [proxy('javascript:alert(1)', 'atproto')], 'ATProto undefined'],
  ['nothing without a protocol', [proxy('https://social.example/1')], undefined],
])('a bridged message names %s', (_, tags, expected) => {
  const bridged = bridgedLabelOf(tags);
  expect(bridged && `${bridged.label} ${bridged.url}`).toBe(expected);
});
