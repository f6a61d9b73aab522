// One message for each kind of card, in a channel of their own.
import { bytesToBase64 } from '#src/core/base64.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { safeNaddrEncode, safeNeventEncode } from '#src/core/nostr/nip19.ts';
import type { MediaServer } from './media-server.ts';
import { drawPortrait, pngChunk } from './portrait.ts';
import type { Line } from './seed-conversation.ts';
import { memberNamed, type MemberName } from './seed-members.ts';

/**
 * Signs events with the members' keys and builds chat lines that show them. Many lines link to
 * such an event; others carry their subject themselves, such as an invoice, a web address or a
 * picture. Pictures are uploaded while the events are built, because the tags need the URLs that
 * the media server returns. The caller gets both lists and has to deliver the events as well, or
 * the links in the lines lead nowhere.
 */
export interface SeededCards {
  /** The events to which the messages refer. */
  readonly events: readonly NostrEvent[];
  readonly lines: readonly Line[];
}

/**
 * The two URLs are only quoted in the last two lines. The clock is passed in, so the dates of the
 * events and of the calendar entry come from one moment.
 */
interface CardPlaces {
  readonly media: MediaServer;
  readonly inviteUrl: string;
  /** The URL of the main chat. */
  readonly chatUrl: string;
  readonly nowMs: number;
}

const DAY_SECS = 86_400;

/** An example from the standard (BOLT 11). */
const INVOICE =
  'lnbc2500u1pvjluezpp5qqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqypqdq5xysxxatsyp3k7enxv4jsxqzpuaztrnwngzn3kdzw5hydlzf03qdgm2hdq27cqv3agm2awhz5se903vruatfhq77w3ls4evs3ch9zw97j25emudupq63nyw24cg27h2rspfj9srp';
const YAGI = 'An antenna like a fishbone. It hears best in the direction in which it points.';

export function seedCards({ media, inviteUrl, chatUrl, nowMs }: CardPlaces): SeededCards {
  const nowSecs = Math.floor(nowMs / 1000);
  // Besides collecting the result, its length serves publish as a counter for the timestamps.
  const events: NostrEvent[] = [];
  // Two hex digits repeated 32 times give 64, so each pair stands for one picture. All of these
  // are uploaded as alice, whoever publishes the event that shows them.
  const picture = (digits: string) =>
    media.put(new Uint8Array(drawPortrait(digits.repeat(32))), 'image/png', memberNamed('alice').pubkey);
  const publish = (by: MemberName, kind: number, tags: string[][], content = '') => {
    // The first event is dated exactly two days back and each further one a second earlier, so no
    // two share a timestamp. The length is read before the push: the third event gets two seconds.
    const event = memberNamed(by).sign({ kind, tags, content, created_at: nowSecs - 2 * DAY_SECS - events.length });
    events.push(event);
    // An event with a d tag can be replaced by a newer version, so its link holds kind, author and
    // identifier. Without the tag the link holds the event's id. The deck is therefore linked by
    // its identifier wind, the album by its id.
    const identifier = tags.find(([name]) => name === 'd')?.[1];
    const { id, pubkey } = event;
    return identifier === undefined
      ? `nostr:${safeNeventEncode({ id, author: pubkey })}`
      : `nostr:${safeNaddrEncode({ kind, pubkey, identifier })}`;
  };

  const deck = publish('yuki', 37_381, [
    ['d', 'wind'],
    ['title', 'Fifty-five knots'],
    ['C', 'The Lighthouse Keeper'],
    ['t', 'commander'],
    ['t', 'combo'],
    ['t', 'budget'],
    ['c', 'Sol Ring', '1', 'CMD', '12', '', 'foil'],
    ['c', 'Forecast of Hail', '4', 'sky', '7'],
    ['c', 'Island', '29'],
    ['b', 'Spare Antenna', '2'],
  ]);
  const treasure = publish(
    'sven',
    37_516,
    [
      ['d', 'box'],
      ['name', 'The tool that went missing'],
      ['D', '2.5'],
      ['T', '4'],
      ['S', 'micro'],
      ['g', 'u33dc1v0x'],
      ['hint', 'Haqre gur ebpx'],
      ['image', picture('d1')],
    ],
    'Bring the long ladder. Whoever finds it may keep it until Thursday.',
  );
  const repository = publish('ines', 30_617, [
    ['d', 'slant'],
    ['name', 'slant'],
    ['description', 'Puts weather pictures upright again.'],
    ['relays', 'wss://relay-1.ostrel.example'],
    ['t', 'weather'],
    ['t', 'radio'],
  ]);
  // The issues name their magazine by address before that event is signed. This works because an
  // address needs only kind, author and identifier. All three must equal those of the magazine
  // event below, or the issues belong to nothing.
  const magazineOf = memberNamed('jules').pubkey;
  const issueTags = (number: string, digits: string) => [
    ['d', `roof-${number}`],
    ['title', `Roof News ${number}`],
    ['issue', number],
    ['image', picture(digits)],
    ['a', `34609:${magazineOf}:roof`],
  ];
  // The link is dropped because no line shows this issue, but the event still goes into the list.
  publish('jules', 39_731, issueTags('6', 'a7'));
  const issue = publish('jules', 39_731, issueTags('7', 'b3'));
  const magazine = publish('jules', 34_609, [
    ['d', 'roof'],
    ['title', 'Roof News'],
    ['summary', 'Weather, wire and what we had for soup.'],
    ['image', picture('c5')],
  ]);
  const note = publish('greta', 1, [], 'In my day we *listened* to the wind.\n\nIt had more to say.');
  // Each pair of digits becomes one upload and one imeta tag, so the album has five pictures in
  // this order.
  const album = publish('alice', 20, [
    ['title', 'Five mornings'],
    ...['a1', 'b2', 'c3', 'd4', 'e5'].map((digits) => ['imeta', `url ${picture(digits)}`, 'm image/png']),
  ]);
  const article = publish('jules', 30_023, [
    ['d', 'ladder'],
    ['title', 'Fifty-five knots and a ladder'],
    ['summary', 'Three pages, one photograph, no advertising.'],
    ['image', picture('f6')],
  ]);
  const passage = publish(
    'amara',
    9802,
    [
      ['comment', 'I read this to my class.'],
      ['r', 'https://weather.example/roof'],
    ],
    'A kettle does not know that it is a barometer. It whistles all the same.',
  );
  const thanks = publish('bob', 8333, [['amount', '2149']], 'For the soup');
  const question = publish(
    'mateo',
    1068,
    [
      ['option', '0', 'Gunnar'],
      ['option', '1', 'The other one'],
    ],
    'Which satellite is on time?',
  );
  const theme = publish('yuki', 36_767, [
    ['d', 'dusk'],
    ['title', 'Dusk on the ridge'],
    ['description', 'The last ten minutes before the evening pass.'],
    ['c', '#1b1430', 'background'],
    ['c', '#f4e9ff', 'text'],
    ['c', '#ff9e64', 'primary'],
  ]);
  // Only the address is built here, and nothing is signed. The link resolves only if alice has an
  // event of this kind with the same identifier.
  const pack = { kind: 30_030, pubkey: memberNamed('alice').pubkey, identifier: 'rooftop' };
  // Uploaded as lin, who also posts the line with this picture.
  const character = media.put(characterPicture(), 'image/png', memberNamed('lin').pubkey);

  // The time is left out because it follows from the position. The calendar entry is itself the
  // event, so it needs no link: it starts two days from now and lasts 7200 seconds, which is two
  // hours.
  const texts: readonly Omit<Line, 'at'>[] = [
    { by: 'lin', text: `Greta said it better\n${note}` },
    { by: 'alice', text: `All from the same spot\n${album}` },
    { by: 'jules', text: `Also to be read at home\n${article}` },
    { by: 'amara', text: `My favourite part\n${passage}` },
    { by: 'greta', text: `Somebody knows what soup is worth\n${thanks}` },
    { by: 'mateo', text: `I asked the others as well\n${question}` },
    { by: 'yuki', text: `I painted the program\n${theme}` },
    { by: 'alice', text: `You can have ours\nnostr:${safeNaddrEncode(pack)}` },
    { by: 'jules', text: 'They wrote about us\nhttps://weather.example/roof' },
    { by: 'farid', text: 'This is the cable that I mean\nhttps://youtu.be/dQw4w9WgXcQ?t=90' },
    { by: 'sven', text: `For a cup of coffee\n${INVOICE}` },
    {
      by: 'tomas',
      text: 'The yagi is up again, and it looks at the ridge.',
      definitions: [{ term: 'yagi', forms: [], meaning: YAGI }],
    },
    { by: 'yuki', text: `My deck for the next storm\n${deck}` },
    { by: 'sven', text: `I hid something\n${treasure}` },
    { by: 'ines', text: `The code has a home now\n${repository}` },
    { by: 'jules', text: `The magazine\n${magazine}` },
    { by: 'jules', text: `And its newest issue\n${issue}` },
    {
      by: 'owner',
      kind: 31_923,
      text: 'We put up the new mast. Soup afterwards.',
      tags: [
        ['d', 'mast'],
        ['title', 'The new mast'],
        ['start', String(nowSecs + 2 * DAY_SECS)],
        ['end', String(nowSecs + 2 * DAY_SECS + 7_200)],
        ['location', 'Bicycle shed'],
      ],
    },
    {
      by: 'lin',
      text: 'Talk to him if you miss the sea',
      tags: [['imeta', `url ${character}`, 'm image/png', 'dim 640x640', 'alt The lighthouse keeper']],
    },
    { by: 'bob', text: `Bring your friends\n${inviteUrl}` },
    { by: 'alice', text: `It is all in the chat\n${chatUrl}` },
  ];
  // The 21 lines run from 05:10 to 05:30, one a minute. The minutes don't carry over into the
  // hour, so a 51st line would get the invalid time 05:60.
  return { events, lines: texts.map((line, index) => ({ ...line, at: [0, `05:${10 + index}`] })) };
}

/** A picture with a character card in its metadata, as apps for role play create it. */
function characterPicture(): Uint8Array<ArrayBuffer> {
  const picture = new Uint8Array(drawPortrait('e9'.repeat(32)));
  // The double braces are ordinary text in these quoted strings and reach the picture unreplaced.
  const card = {
    spec: 'chara_card_v2',
    data: {
      name: 'The lighthouse keeper',
      creator: 'Lin',
      character_version: '2',
      description: '{{char}} has not spoken to anybody since the spring tide. <!-- keep it short -->',
      first_mes: 'Mind the third step, {{user}}. It is *always* the third step.',
      mes_example: '<START>\n{{user}}: Is it lonely?\n{{char}}: Ask the gulls.\n<START>\n{{user}}: Did you do it?',
      tags: ['sea', 'storm'],
      alternate_greetings: ['You again.'],
      character_book: { entries: [{ keys: ['lamp'], content: 'It burns whale oil, or so he says.', enabled: true }] },
    },
  };
  // A tEXt chunk is meant for Latin-1 text. Encoding the JSON as UTF-8 and then as base64 leaves
  // plain ASCII, whatever characters the card contains.
  const text = bytesToBase64(new TextEncoder().encode(JSON.stringify(card)));
  // The zero byte separates the keyword of the chunk from its text, as PNG requires.
  const chunk = pngChunk('tEXt', new TextEncoder().encode(`chara\0${text}`));
  // Insert the card before the last chunk, which is always 12 bytes long.
  const end = picture.length - 12;
  // With a picture of 1000 bytes and a chunk of 300, bytes 0 to 987 stay in place, the chunk fills
  // 988 to 1287, and the last 12 bytes move to 1288, for 1300 in all.
  const whole = new Uint8Array(picture.length + chunk.length);
  whole.set(picture.subarray(0, end));
  whole.set(chunk, end);
  whole.set(picture.subarray(end), end + chunk.length);
  return whole;
}
