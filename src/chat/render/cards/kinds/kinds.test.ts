import { expect, test } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import { parseDeckCardTag, scryfallCardImageUrl } from './deck-entry.ts';
import { compareIssuesNewestFirst, paletteFor } from './publication.ts';
import {
  parseRepositoryAnnouncement,
  repositoryCloneUrl,
  repositoryTicketWebUrl,
  repositoryWebUrl,
} from './repository.ts';
import { rot13 } from './rot13.ts';

const OWNER = 'a1'.repeat(32);

test.each([
  [['c', 'Sol Ring', '1', 'CMD', '12', '', 'foil'], { quantity: 1, setId: 'CMD', foil: true }, '/cards/cmd/12?'],
  [['c', 'Forest & Sky', '4x', 'CMD'], { quantity: 4, foil: false }, '/cards/named?exact=Forest%20%26%20Sky&'],
])('parseDeckCardTag reads %j', (tag, entry, address) => {
  const parsed = parseDeckCardTag(tag);
  expect(parsed).toMatchObject(entry);
  expect(scryfallCardImageUrl(parsed!)).toContain(address);
});

test.each([[['c', 'Sol Ring']], [['c', '', '1']], [['c', 'Sol Ring', '0']], [['c', 'Sol Ring', 'many']]])(
  'parseDeckCardTag rejects %j',
  (tag) => expect(parseDeckCardTag(tag)).toBeUndefined(),
);

test('rot13 decodes letters and keeps all other characters', () =>
  expect(rot13('Haqre gur ebpx, é 5')).toBe('Under the rock, é 5'));

test.each([
  [
    'wss://git.example:4433/',
    /^nostr:\/\/npub1\w+\/git\.example:4433\/my%20code$/,
    /\/git\.example%3A4433\/my%20code\/$/,
  ],
  ['wss://git.example/repos', /^nostr:\/\/npub1\w+\/my%20code$/, /\/git\.example%2Frepos\/my%20code\/$/],
  ['ws://git.example', /^nostr:\/\/npub1\w+\/my%20code$/, /\/ws%3Agit\.example\/my%20code\/$/],
])('a repository on the relay %s has a clone URL and a web URL', (relay, cloneUrl, webUrl) => {
  const place = { owner: OWNER, identifier: 'my code', relay };
  expect(repositoryCloneUrl(place)).toMatch(cloneUrl);
  expect(repositoryWebUrl(place)).toMatch(webUrl);
});

test.each([
  ['issue', /\/git\.example\/code\/issues\/nevent1\w+$/],
  ['patch', /\/git\.example\/code\/prs\/nevent1\w+$/],
])('a ticket of type %s has a web URL if its repository is known', (type, page) => {
  const ticket = { id: 'b2'.repeat(32), author: OWNER, kind: 1621, type };
  const repositoryAddress = { owner: OWNER, identifier: 'code', relay: 'wss://git.example' };
  expect(repositoryTicketWebUrl({ ...ticket, repositoryAddress })).toMatch(page);
  expect(repositoryTicketWebUrl(ticket)).toBeUndefined();
});

test('parseRepositoryAnnouncement returns each topic once, without the mark of a personal fork', () => {
  const tags = [['d', 'code'], ...['a', 'personal-fork', ' a ', 'b'].map((topic) => ['t', topic])];
  const event = { kind: 30_617, pubkey: OWNER, tags, content: '' } as unknown as Rumor;
  expect(parseRepositoryAnnouncement(event)).toMatchObject({ name: 'code', topics: ['a', 'b'] });
  expect(parseRepositoryAnnouncement({ ...event, tags: [] })).toBeUndefined();
});

test('compareIssuesNewestFirst sorts by published_at, or by created_at if that is invalid', () => {
  const issue = (created_at: number, published?: string) => ({
    created_at,
    tags: published === undefined ? [] : [['published_at', published]],
  });
  const issues = [issue(5), issue(1, '9'), issue(7, 'abc'), issue(6, '0')];
  expect(issues.toSorted(compareIssuesNewestFirst).map(({ created_at }) => created_at)).toEqual([1, 7, 6, 5]);
  expect(paletteFor('')).not.toEqual(paletteFor('b'));
});
