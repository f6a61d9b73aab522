import { Server } from 'node:net';
import { hexToBytes } from '@noble/hashes/utils.js';
import { finalizeEvent, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { EventTemplate, NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { closeClients, openClient } from './plain-client.ts';
import { scriptRelay, startTestRelay, type RelayScript, type TestRelay } from './relay.ts';

const ALICE = hexToBytes('a'.repeat(64));
const BOB = hexToBytes('b'.repeat(64));
const STREAM = hexToBytes('c'.repeat(64));
const OTHER_STREAM = hexToBytes('d'.repeat(64));

const NOW = Math.floor(Date.now() / 1000);

const sign = (secret: Uint8Array, event: Partial<EventTemplate>): NostrEvent =>
  finalizeEvent({ kind: 1, content: '', tags: [], created_at: NOW, ...event }, secret);

let relay: TestRelay;

beforeEach(async () => {
  relay = await startTestRelay();
});
afterEach(async () => {
  closeClients();
  await relay.close();
});

const connect = (url: string = relay.url) => openClient(url);

test('a relay never has the URL of an earlier one, even if the system offers its port again', async () => {
  const { url } = relay;
  await relay.close();
  const { port } = new URL(url);
  const listen = vi.spyOn(Server.prototype, 'listen');
  listen.mockImplementationOnce(function (this: Server, ...[, host, onListening]: unknown[]) {
    return this.listen(Number(port), host as string, onListening as () => void);
  });
  relay = await startTestRelay();
  listen.mockRestore();
  expect(relay.url).not.toBe(url);
});

describe('reading', () => {
  const note = sign(ALICE, {
    content: 'tea',
    created_at: NOW - 5,
    tags: [
      ['t', 'tea'],
      ['t', 'hot'],
    ],
  });
  const reply = sign(BOB, { content: 'Coffee', created_at: NOW - 4, tags: [['e', note.id]] });
  const twin = sign(BOB, { content: 'more', created_at: NOW - 4 });
  const profile = sign(BOB, { kind: 0, content: '{"name":"Bob Hill","picture":"https://x.example/tea"}' });
  const oldestTie = [reply, twin].toSorted((a, b) => (a.id < b.id ? -1 : 1));

  test.each<[string, NostrFilter[], NostrEvent[]]>([
    ['all events, newest first, equal times by id', [{}], [profile, ...oldestTie, note]],
    ['ids', [{ ids: [note.id] }], [note]],
    ['events that match both authors and kinds', [{ authors: [getPublicKey(BOB)], kinds: [1] }], oldestTie],
    ['no events for an empty list of authors', [{ authors: [] }], []],
    ['events between since and until, both inclusive', [{ since: NOW - 5, until: NOW - 4 }], [...oldestTie, note]],
    ['the newest events up to the limit', [{ limit: 2 }], [profile, oldestTie[0]!]],
    ['no stored events for the limit 0', [{ limit: 0 }], []],
    ['an event with two matching tag values only once', [{ '#t': ['tea', 'hot'] }], [note]],
    ['the results of several filters as one list', [{ ids: [note.id] }, { kinds: [0, 1], limit: 1 }], [profile, note]],
    ['profiles that contain the search words', [{ kinds: [0], search: 'hill BOB language:en' }], [profile]],
    ['no profiles whose image URL contains the search word', [{ kinds: [0], search: 'tea' }], []],
  ])('answers with %s', async (_, filters, expected) => {
    relay.add(note, reply, twin, profile);
    const client = await connect();
    expect((await client.query(...filters)).map((event) => event.content)).toEqual(expected.map((e) => e.content));
  });

  test('keeps a request open until it is closed', async () => {
    const [reader, writer] = [await connect(), await connect()];
    reader.send('REQ', 'live', { authors: [getPublicKey(ALICE)] });
    await reader.next('EOSE', 'live');
    await writer.publish(reply);
    await writer.publish(note);
    expect((await reader.next('EVENT', 'live'))[2]).toHaveProperty('id', note.id);
    reader.send('CLOSE', 'live');
    await reader.query({ kinds: [0] });
    await writer.publish(sign(ALICE, { content: 'unheard' }));
    await reader.query({ kinds: [0] });
    expect(reader.texts.join()).not.toContain('unheard');
  });

  test('rejects a malformed filter', async () => {
    const client = await connect();
    client.send('REQ', 'bad', { authors: ['npub1'] });
    expect(await client.next('CLOSED', 'bad')).toEqual(['CLOSED', 'bad', 'invalid: malformed request']);
  });

  test('finds events among 50,000 others', async () => {
    const authors = Array.from({ length: 500 }, (_, i) => i.toString(16).padStart(64, '0'));
    relay.add(
      ...Array.from({ length: 50_000 }, (_, i) => ({
        ...note,
        id: i.toString(16).padStart(64, '0'),
        pubkey: authors[i % 500]!,
        kind: 1059,
        created_at: NOW - 50_000 + i,
      })),
    );
    const client = await connect();
    const found = await client.query({ kinds: [1059], authors: authors.slice(7, 9), limit: 600 });
    expect(found).toHaveLength(200);
    expect(found[0]?.created_at).toBe(NOW - 500 + 8);
    expect(await client.query({ limit: 600 })).toHaveLength(600);
  });
});

describe('writing', () => {
  const old = sign(ALICE, { kind: 10_002, content: 'old', created_at: NOW - 9 });
  const fresh = sign(ALICE, { kind: 10_002, content: 'fresh' });
  const pageA = sign(ALICE, { kind: 30_078, content: 'a', tags: [['d', 'a']], created_at: NOW - 9 });
  const pageB = sign(ALICE, { kind: 30_078, content: 'b', tags: [['d', 'b']] });
  const newPageA = sign(ALICE, { kind: 30_078, content: 'a2', tags: [['d', 'a']] });
  const note = sign(ALICE, { content: 'note' });
  const wrap = sign(STREAM, { kind: 1059, content: 'wrap', tags: [['p', getPublicKey(BOB)]] });
  const deletion = (secret: Uint8Array, tag: string[]) => sign(secret, { kind: 5, content: 'delete', tags: [tag] });

  test.each<[string, NostrEvent[], string[]]>([
    ['only the newest event of a replaceable kind', [old, fresh], ['fresh']],
    ['the newest replaceable event even if it came first', [fresh, old], ['fresh']],
    ['one event per address', [pageA, pageB, newPageA], ['a2', 'b']],
    ['no ephemeral events', [sign(ALICE, { kind: 20_001, content: 'passing' })], []],
    ['no expired events', [sign(ALICE, { tags: [['expiration', String(NOW - 1)]] })], []],
    ['no event that its author has deleted', [note, deletion(ALICE, ['e', note.id]), note], ['delete']],
    ['an event that another user tries to delete', [note, deletion(BOB, ['e', note.id])], ['delete', 'note']],
    [
      'no event whose address was deleted',
      [pageA, deletion(ALICE, ['a', `30078:${getPublicKey(ALICE)}:a`])],
      ['delete'],
    ],
    ['no gift wrap that its recipient has deleted', [wrap, deletion(BOB, ['e', wrap.id])], ['delete']],
    [
      'no event with an invalid signature',
      [
        { ...note, sig: fresh.sig },
        { ...note, content: 'forged' },
      ],
      [],
    ],
  ])('keeps %s', async (_, events, expected) => {
    const client = await connect();
    for (const event of events) await client.publish(event);
    expect(relay.events.map((event) => event.content).toSorted()).toEqual(expected);
  });

  test('forwards ephemeral events to subscribers', async () => {
    const client = await connect();
    client.send('REQ', 'live', { kinds: [20_001] });
    await client.next('EOSE');
    await client.publish(sign(ALICE, { kind: 20_001, content: 'typing' }));
    expect((await client.next('EVENT'))[2]).toMatchObject({ content: 'typing' });
  });

  test('accepts an event that it already has', async () => {
    const client = await connect();
    expect([await client.publish(note), await client.publish(note)]).toEqual(['taken', 'taken']);
  });
});

describe('logins', () => {
  const wraps = [STREAM, OTHER_STREAM].map((secret) => sign(secret, { kind: 1059, tags: [['p', getPublicKey(BOB)]] }));

  test('a socket can read only gift wraps of the streams that logged in on it', async () => {
    relay.script({ login: 'streams' });
    relay.add(...wraps, sign(ALICE, { content: 'open to all' }));
    const client = await connect();
    const [, challenge] = await client.next('AUTH');
    expect((await client.query({})).map((event) => event.kind)).toEqual([1]);
    expect(await client.logIn(STREAM, challenge)).toBe('taken');
    expect((await client.query({ kinds: [1059] })).map((event) => event.id)).toEqual([wraps[0]?.id]);
    expect(await client.logIn(OTHER_STREAM, challenge)).toBe('taken');
    expect(await client.query({ kinds: [1059] })).toHaveLength(2);
    expect(await (await connect()).query({ kinds: [1059] })).toEqual([]);
  });

  test('a recipient who logs in can read gift wraps addressed to them', async () => {
    relay.script({ login: 'streams' });
    relay.add(...wraps);
    const client = await connect();
    await client.logIn(BOB, (await client.next('AUTH'))[1]);
    expect(await client.query({ '#p': [getPublicKey(BOB)] })).toHaveLength(2);
  });

  test('a login is valid only for its own challenge', async () => {
    relay.script({ login: 'everyone' });
    const client = await connect();
    expect(await client.logIn(ALICE, 'overheard elsewhere')).toMatch(/^invalid: not the challenge/);
    client.send('REQ', 'early', {});
    expect((await client.next('CLOSED'))[2]).toMatch(/^auth-required: /);
    expect(await client.publish(wraps[0]!)).toMatch(/^auth-required: /);
    await client.logIn(ALICE, (await client.next('AUTH'))[1]);
    expect(await client.publish(wraps[0]!)).toBe('taken');
  });
});

describe('scripts', () => {
  const note = sign(ALICE, { content: 'note' });
  const notes = Array.from({ length: 5 }, (_, i) => sign(ALICE, { content: `note ${i}`, created_at: NOW - i }));

  test('refuse connections, and accept them again', async () => {
    const client = await connect();
    await scriptRelay(relay.url, { down: true });
    await client.closed;
    await expect(connect()).rejects.toThrow('socket hang up');
    await scriptRelay(relay.url);
    expect(await (await connect()).publish(note)).toBe('taken');
  });

  test.each<[string, RelayScript, string]>([
    ['refuse events', { refuseEvents: 'blocked: not today' }, 'blocked: not today'],
    [
      'refuse some events',
      { refuseEvents: (event) => (event.kind === 1 ? 'blocked: no notes' : undefined) },
      'blocked: no notes',
    ],
    ['accept events but do not store them', { forget: true }, 'taken'],
  ])('%s', async (_, script, answer) => {
    relay.script(script);
    expect(await (await connect()).publish(note)).toBe(answer);
    expect(relay.events).toEqual([]);
  });

  test('answer no requests or events', async () => {
    relay.script({ silent: true });
    const client = await connect();
    client.send('EVENT', note);
    client.send('REQ', 'unheard', {});
    await expect.poll(() => relay.received).toHaveLength(2);
    relay.script();
    expect(await client.query({})).toEqual([]);
    expect(client.texts).toEqual(['["EOSE","q"]']);
  });

  test('close a request with a reason', async () => {
    relay.script({ closeRequests: 'error: too busy' });
    const client = await connect();
    client.send('REQ', 'r', {});
    expect(await client.next('CLOSED')).toEqual(['CLOSED', 'r', 'error: too busy']);
  });

  test('close the socket after a number of events', async () => {
    relay.add(...notes);
    relay.script({ cutAfter: 3 });
    const client = await connect();
    client.send('REQ', 'r', {});
    await client.closed;
    expect(client.texts).toHaveLength(3);
  });

  test('send invalid messages, and limit and delay answers', async () => {
    relay.add(...notes);
    relay.script({ junk: ['{', '["EVENT","$ID",{"id":1}]'], maxEvents: 2, delayMs: 30 });
    const client = await connect();
    const sentMs = performance.now();
    client.send('REQ', 'r', { limit: 4 });
    await client.next('EOSE');
    expect(performance.now() - sentMs).toBeGreaterThan(25);
    expect(client.texts.slice(0, 2)).toEqual(['{', '["EVENT","r",{"id":1}]']);
    expect(client.texts).toHaveLength(5);
  });

  test('set the clock of the relay, which also describes itself', async () => {
    relay.script({ clockAheadMs: 3_600_000 });
    const response = await fetch(relay.url.replace('ws:', 'http:'), { headers: { accept: 'application/nostr+json' } });
    const ahead = Date.parse(response.headers.get('date') ?? '') - Date.now();
    expect(Math.round(ahead / 60_000)).toBe(60);
    expect(await response.json()).toMatchObject({ supported_nips: expect.arrayContaining([1, 42]) as unknown });
  });
});
