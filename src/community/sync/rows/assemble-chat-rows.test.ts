import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelRulesFor } from '#src/community/protocol/rules/channel-rules.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { idOf, NOW_MS, personOf, rowOf } from './chat-row.fixture.ts';
import { assembleChatRows } from './assemble-chat-rows.ts';
import { rememberRetraction } from './retracted-reactions.ts';
import type { ChatRow, ChatRowOptions, ChatRowRules, ChatRowSet } from './types.ts';

const NOW_SECS = NOW_MS / 1000;
const channel = idOf('channel') as string as ChannelId;
const state = controlStateWith({ ownerHex: personOf('owner') });

const rules: ChatRowRules = { banned: new Set(), canDelete: (deleter) => deleter === personOf('mod') };
const textsOf = ({ messages }: ChatRowSet) => messages.map(({ content }) => content);
const edit = (on: string, author: string, content: string, ms = NOW_MS) =>
  rowOf(`${author} makes it ${content}`, author, { on, content, kind: 3302, ms });

describe('with rows in any order', () => {
  const people = ['ann', 'ben', 'mod', 'eve'];
  const targets = ['hello', 'a question', 'a poll', 'an answer'];
  const messages = [
    rowOf('hello', 'ann'),
    rowOf('a question', 'ben', { tags: [['q', idOf('hello')]], ms: NOW_MS - 9 }),
    rowOf('a poll', 'ann', { kind: 1068 }),
    rowOf('an answer', 'ben', { kind: 1111, tags: [['E', idOf('hello')]] }),
  ];
  const reactionIds = people.flatMap((person) => targets.map((target) => `👍 ${person} ${target}`));

  /** Anybody may do anything to any message. There are only a few distinct times, so that many actions coincide. */
  const deeds = fc
    .record({
      by: fc.constantFrom(...people),
      on: fc.constantFrom(...targets),
      ms: fc.integer({ min: NOW_MS - 3, max: NOW_MS }),
      what: fc.constantFrom('edit', 'delete', 'react', 'take back', 'vote', 'answer an invitation'),
      reaction: fc.constantFrom(...reactionIds),
      choice: fc.constantFrom('one', 'two'),
    })
    .map(({ by, on, ms, what, reaction, choice }) => {
      const id = `${what} ${by} ${on} ${choice} ${ms}`;
      switch (what) {
        case 'edit':
          return rowOf(id, by, { on, ms, kind: 3302 });
        case 'delete':
          return rowOf(id, by, { on, ms, kind: 5, content: '' });
        case 'react':
          return rowOf(`👍 ${by} ${on}`, by, { on, kind: 7, content: '👍' });
        case 'take back':
          return rowOf(id + reaction, by, { on: reaction, ms, kind: 5, tags: [['k', '7']] });
        case 'vote':
          return rowOf(id, by, { on, ms, kind: 1018, tags: [['response', choice]] });
        case 'answer an invitation':
          return rowOf(id, by, { on, ms, kind: 31925, tags: [['status', choice === 'one' ? 'accepted' : 'declined']] });
      }
    });
  const histories = fc.array(deeds, { maxLength: 40 }).map((deedsDone) => [...messages, ...deedsDone]);

  test('assembleChatRows returns the same result', () => {
    const shuffled = histories.chain((history) =>
      fc.tuple(fc.constant(history), fc.shuffledSubarray(history, { minLength: history.length })),
    );
    fc.assert(
      fc.property(shuffled, ([history, other]) => {
        expect(assembleChatRows(other, NOW_SECS, rules)).toEqual(assembleChatRows(history, NOW_SECS, rules));
      }),
    );
  });

  test('edits and deletions of other members’ messages change nothing', () => {
    const eve = personOf('eve');
    // Eve edits and deletes, but has no messages of her own here.
    const meddled = histories.map((history) =>
      history.filter(({ author, kind }) => author !== eve || kind === 5 || kind === 3302),
    );
    fc.assert(
      fc.property(meddled, (history) => {
        const untouched = history.filter(({ author }) => author !== eve);
        expect(assembleChatRows(history, NOW_SECS, rules)).toEqual(assembleChatRows(untouched, NOW_SECS, rules));
      }),
    );
  });
});

test('an edit removes only the images whose URLs it removes from the text', () => {
  const pictures = ['taken', 'kept', 'beside'].map((name) => ['imeta', `url https://media.example/${name}.png`]);
  const textOf = (...names: string[]) => names.map((name) => `https://media.example/${name}.png`).join(' ');
  const row = { ...rowOf('two', 'ann', { tags: pictures }), content: textOf('taken', 'kept') };
  const { messages } = assembleChatRows([row, edit('two', 'ann', textOf('kept'))], NOW_SECS);
  expect(messages[0]?.tags.filter(([name]) => name === 'imeta')).toEqual(pictures.slice(1));
});

test('an edit replaces text, definitions and emoji, and the row keeps its identity until the next edit', () => {
  const definition = ['ostrel-definition', '{}'];
  const emojiOf = (name: string) => ['emoji', name, `https://emoji.example/${name}`];
  const rows = [
    rowOf('tpyo', 'ann', { tags: [['p', 'x'], emojiOf('old'), definition, ['edited', '1']] }),
    {
      ...edit('tpyo', 'ann', 'typo', NOW_MS + 1_999),
      tags: [['e', idOf('tpyo')], ['ostrel-definition', '{"term":1}'], emojiOf('new')],
    },
    rowOf('untouched', 'ben'),
  ];
  const { messages } = assembleChatRows(rows, NOW_SECS);
  const [edited] = messages.filter(({ editedMs }) => editedMs);
  expect(edited).toMatchObject({
    rumorId: idOf('tpyo'),
    content: 'typo',
    ms: NOW_MS,
    editedMs: NOW_MS + 1_999,
    tags: [['p', 'x'], ['ostrel-definition', '{"term":1}'], emojiOf('new'), ['edited', String(NOW_MS / 1000 + 1)]],
  });
  expect(messages).toContain(rows[2]);
  const later = assembleChatRows([...rows, rowOf('new', 'ben')], NOW_SECS).messages;
  expect(messages.every((message) => later.includes(message))).toBe(true);
});

test('the question of a poll cannot be edited', () => {
  const poll = rowOf('Pizza or pasta?', 'ann', { kind: 1068 });
  expect(textsOf(assembleChatRows([poll, edit('Pizza or pasta?', 'ann', 'Is Ben a thief?')], NOW_SECS))).toEqual([
    'Pizza or pasta?',
  ]);
});

test('a rejected deletion does not cancel an allowed one by the same member', () => {
  const deletion = (ms: number) => rowOf(`deletion ${ms}`, 'mod', { on: 'spam', kind: 5, ms });
  const untilDissolved: ChatRowRules = { ...rules, canDelete: (_, __, { ms }) => ms < NOW_MS };
  const rows = [rowOf('spam', 'eve'), deletion(NOW_MS - 1), deletion(NOW_MS + 1)];
  expect(assembleChatRows(rows, NOW_SECS, untilDissolved)).toMatchObject({
    messages: [],
    removed: [{ content: 'spam' }],
  });
});

test('rows that are expired, invalid or by banned members are ignored', () => {
  const expiration = (secs: number) => [['expiration', String(NOW_MS / 1000 + secs)]];
  const rows = [
    rowOf('hello', 'ann', { tags: expiration(1) }),
    rowOf('gone', 'ann', { tags: expiration(0) }),
    rowOf('spam', 'eve'),
    rowOf('unknown kind', 'ann', { kind: 4242 }),
    rowOf('no emoji', 'ann', { on: 'hello', kind: 7, content: 'https://ads.example' }),
    rowOf('on nothing', 'ann', { kind: 7, content: '👍' }),
    rowOf('no choice', 'ann', { on: 'hello', kind: 1018 }),
    rowOf('perhaps', 'ann', { on: 'hello', kind: 31925, tags: [['status', 'perhaps']] }),
    rowOf('free', 'ann', {
      on: 'hello',
      kind: 9735,
      tags: [
        ['amount', '1000'],
        ['preimage', 'ab'.repeat(32)],
      ],
    }),
    rowOf('never', 'ann', { kind: 1740, tags: [['timer', '']] }),
    rowOf('no tags', 'ann', { kind: 5, tags: [[], ['e']] }),
  ];
  const folded = assembleChatRows(rows, NOW_SECS, { banned: new Set([personOf('eve')]) });
  expect(textsOf(folded)).toEqual(['hello']);
  expect(folded).toMatchObject({ timerNotices: [], calendarEvents: [], removed: [] });
  expect([folded.reactions.size, folded.pollVotes.size, folded.rsvps.size, folded.zaps.size]).toEqual([0, 0, 0, 0]);
});

test('a retracted reaction disappears before its deletion arrives', () => {
  const rows = [
    rowOf('wave', 'ann', { on: 'hello', kind: 7, content: ':wave:', tags: [['emoji', 'wave', 'https://a.example/w']] }),
    rowOf('plus', 'ben', { on: 'hello', kind: 7, content: '+' }),
  ];
  const pills = () => assembleChatRows(rows, NOW_SECS).reactions.get(idOf('hello'));
  expect(pills()?.get(':wave:')).toEqual({
    reactors: new Map([[personOf('ann'), idOf('wave')]]),
    url: 'https://a.example/w',
    urls: new Map([[personOf('ann'), 'https://a.example/w']]),
  });
  rememberRetraction(idOf('wave'), personOf('ann'));
  expect([...(pills()?.keys() ?? [])]).toEqual(['👍']);
});

test('a zap always counts, but its comment is shown only if the author may post', () => {
  const zap = (secs: number, payment: string) =>
    rowOf(`thanks ${payment}`, 'ann', {
      on: 'hello',
      kind: 8333,
      ms: NOW_MS - secs * 1_000,
      tags: [
        ['i', `bitcoin:tx:${payment.repeat(32)}`],
        ['amount', '2100'],
      ],
    });
  const zaps = [zap(9, 'ab'), zap(0, 'cd')].map((row) => ({ ...row, channelIdHex: channel }));
  const commentsWith = (holdsPost: boolean, ...messages: ChatRow[]) =>
    assembleChatRows(
      [...messages, ...zaps],
      NOW_SECS,
      { ...rules, holdsPost: () => holdsPost },
      { hold: ({ ms }) => ms === NOW_MS },
    )
      .zaps.get(idOf('hello'))
      ?.map(({ comment }) => comment);
  expect(commentsWith(false)).toEqual(['thanks ab', 'thanks cd']);
  expect(commentsWith(true)).toEqual(['thanks ab', '']);
  // Nobody can have zapped a message before it was written.
  expect(commentsWith(true, rowOf('hello', 'owner'))).toEqual(['', '']);
});

test('a reply dated before the message that it answers is judged by the date of that message', () => {
  const early = { ms: NOW_MS - 9_000 };
  const rows = [
    rowOf('old', 'owner', early),
    rowOf('news', 'owner'),
    ...['old', 'news'].flatMap((on) => [
      rowOf(`reply to ${on}`, 'eve', { ...early, tags: [['q', idOf(on)]] }),
      rowOf(`comment on ${on}`, 'eve', { ...early, kind: 1111, tags: [['E', idOf(on)]] }),
    ]),
  ];
  const mayNot = ({ author, ms }: { author: string; ms: number }) => author === personOf('eve') && ms === NOW_MS;
  const held = assembleChatRows(rows, NOW_SECS, rules, { hold: mayNot });
  expect(textsOf(held).toSorted()).toEqual(['comment on old', 'news', 'old', 'reply to old']);
  const { ruled } = assembleChatRows(rows, NOW_SECS, rules, { collapse: mayNot });
  expect(ruled).toEqual(new Set([idOf('reply to news'), idOf('comment on news')]));
});

test('two zaps with the same payment count once, as the earlier one', () => {
  const zap = (id: string, ms: number) =>
    rowOf(id, 'ann', {
      on: 'hello',
      kind: 8333,
      ms,
      tags: [
        ['i', `bitcoin:tx:${'ab'.repeat(32)}`],
        ['amount', '2100'],
      ],
    });
  expect([...assembleChatRows([zap('copy', NOW_MS), zap('thanks', NOW_MS - 1)], NOW_SECS).zaps]).toEqual([
    [
      idOf('hello'),
      [
        {
          id: idOf('thanks'),
          pubkey: personOf('ann'),
          sats: 2100,
          comment: 'thanks',
          rail: 'onchain',
          txid: 'ab'.repeat(32),
        },
      ],
    ],
  ]);
});

test.each([
  ['less than 6 seconds ahead is shown', 9, 5_999, true, undefined],
  ['6 seconds ahead is shown later', 9, 6_000, false, NOW_MS + 6_000],
  ['hours ahead is never shown', 1111, 7_200_000, false, undefined],
  ['6 seconds ahead is shown later, also if it is a poll', 1068, 6_000, false, NOW_MS + 6_000],
])('a message dated %s', (_, kind, aheadMs, isShown, nextRevealMs) => {
  const folded = assembleChatRows([rowOf('soon', 'ann', { kind, ms: NOW_MS + aheadMs })], NOW_SECS);
  expect(folded.messages).toHaveLength(isShown ? 1 : 0);
  expect(folded.nextRevealMs).toBe(nextRevealMs);
});

test('a reply is placed directly below the message that it quotes, also in a long chain', () => {
  const answer = (id: string, parent: string, ms: number) => rowOf(id, 'ben', { ms, tags: [['q', idOf(parent)]] });
  const rows = [
    rowOf('question', 'ann', { ms: NOW_MS + 1_000 }),
    answer('answer', 'question', NOW_MS),
    answer('thanks', 'answer', NOW_MS + 1_000),
    rowOf('later', 'ann', { ms: NOW_MS + 1_001 }),
    answer('itself', 'itself', NOW_MS + 500),
  ];
  expect(textsOf(assembleChatRows(rows, NOW_SECS))).toEqual(['itself', 'question', 'answer', 'thanks', 'later']);

  const chain = Array.from({ length: 12_000 }, (_, index) => answer(`${index}`, `${index - 1}`, NOW_MS - index));
  expect(textsOf(assembleChatRows(chain, NOW_SECS)).at(-1)).toBe('11999');
});

test('the channel’s rules decide which messages are hidden and which are folded', () => {
  const options: ChatRowOptions = {
    self: personOf('me'),
    staff: (member) => member === personOf('mod'),
    pauseSince: NOW_MS / 1000,
    hold: ({ author }) => author === personOf('eve'),
    collapse: ({ author }) => author === personOf('ben'),
  };
  const rows = [
    rowOf('early', 'ann', { ms: NOW_MS - 1 }),
    rowOf('paused', 'ann'),
    rowOf('silenced', 'ben', { ms: NOW_MS - 1 }),
    rowOf('by staff', 'mod'),
    rowOf('mine', 'me'),
    rowOf('held', 'eve'),
  ];
  const folded = assembleChatRows(rows, NOW_SECS, rules, options);
  expect(textsOf(folded)).toHaveLength(5);
  expect(folded.paused).toEqual(new Set([idOf('paused')]));
  expect(folded.ruled).toEqual(new Set([idOf('silenced')]));
  expect(folded.quarantined).toEqual(new Set([idOf('paused'), idOf('silenced')]));
});

test('calendar events dated years ahead or by members who may not write are ignored', () => {
  const options: ChatRowOptions = {
    self: personOf('me'),
    hold: ({ author }) => author === personOf('eve'),
    collapse: ({ author }) => author !== personOf('ann'),
  };
  const events = [
    rowOf('picnic', 'ann', { kind: 31923 }),
    rowOf('years ahead', 'ann', { kind: 31923, ms: NOW_MS * 2 }),
    rowOf('without the right', 'eve', { kind: 31922 }),
    rowOf('in a time-out', 'ben', { kind: 31922 }),
    rowOf('my own', 'me', { kind: 31922 }),
  ];
  const shown = assembleChatRows(events, NOW_SECS, rules, options).calendarEvents.map(({ rumorId }) => rumorId);
  expect(new Set(shown)).toEqual(new Set([idOf('picnic'), idOf('my own')]));
});

test('reactions, votes and RSVPs of a timed-out member are shown only to that member', () => {
  const rows = ['ben', 'me'].flatMap((person) => [
    rowOf(`${person} reacts`, person, { on: 'a poll', kind: 7, content: '🖕' }),
    rowOf(`${person} votes`, person, { on: 'a poll', kind: 1018, tags: [['response', 'yes']] }),
    rowOf(`${person} comes`, person, { on: 'a poll', kind: 31925, tags: [['status', 'accepted']] }),
  ]);
  const timeouts = new Map(['ben', 'me'].map((name) => [personOf(name), { fromSecs: 0, until: NOW_SECS + 60 }]));
  const heardBy = (self: string, nowMs: number) => {
    const { isSilenced } = channelRulesFor(state, channel, undefined, timeouts, undefined, nowMs);
    const { pollVotes, reactions, rsvps } = assembleChatRows(rows, NOW_SECS, rules, {
      self: personOf(self),
      isSilenced,
    });
    const poll = idOf('a poll');
    return [reactions.get(poll)?.get('🖕')?.reactors.size ?? 0, pollVotes.get(poll)?.length, rsvps.get(poll)?.length];
  };
  expect(heardBy('ann', NOW_MS)).toEqual([0, undefined, undefined]);
  expect(heardBy('me', NOW_MS)).toEqual([1, 1, 1]);
  expect(heardBy('ann', NOW_MS + 60_000)).toEqual([2, 2, 2]);
});

test('timer notices are shown only if their author may set the timer', () => {
  const rows = ['mod', 'eve'].map((person) =>
    rowOf(`timer ${person}`, person, { kind: 1740, tags: [['timer', '60']] }),
  );
  const mayMod = { ...rules, canSetTimer: rules.canDelete as unknown as ChatRowRules['canSetTimer'] };
  expect(assembleChatRows(rows, NOW_SECS).timerNotices).toHaveLength(2);
  expect(assembleChatRows(rows, NOW_SECS, mayMod).timerNotices).toEqual([rows[0]]);
});
