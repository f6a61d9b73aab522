import { expect, test } from 'vitest';
import { bridgedLabelOf } from './bridge-label.ts';

const proxy = (source: string, protocol?: string) => ['proxy', source, ...(protocol === undefined ? [] : [protocol])];

test.each([
  [
    'the name of a protocol',
    [proxy('https://social.example/1', ' ActivityPub ')],
    'ActivityPub https://social.example/1',
  ],
  ['an unknown protocol unchanged', [proxy('urn:thing', 'gopher')], 'gopher undefined'],
  [
    'the host of a web page',
    [proxy('https://WWW.Forum.example/t/1', 'web')],
    'forum.example https://www.forum.example/t/1',
  ],
  [
    'the name of a known chat service',
    [proxy('https://discord.com/channels/1', 'web')],
    'Discord https://discord.com/channels/1',
  ],
  ['the next tag after a web page without a URL', [proxy('nowhere', 'web'), proxy('x', 'rss')], 'RSS undefined'],
  ['no javascript: URL', [proxy('javascript:alert(1)', 'atproto')], 'ATProto undefined'],
  ['undefined without a protocol', [proxy('https://social.example/1')], undefined],
])('bridgedLabelOf returns %s', (_, tags, expected) => {
  const bridged = bridgedLabelOf(tags);
  expect(bridged && `${bridged.label} ${bridged.url}`).toBe(expected);
});
