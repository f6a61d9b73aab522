// The members' conversations, oldest message first. Other lines refer to a message by its `id`.
import type { MemberName } from './seed-members.ts';

/**
 * One message with everything that others later do to it. `writeConversation` reads the fields in
 * a fixed order of precedence: a line with `poll` becomes a poll, otherwise one with a known
 * `commentOn` becomes a comment, and anything else is sent with its `kind`. Reactions, votes, the
 * edit and the move become events of their own, dated seconds after the message, so they aren't
 * written as separate lines.
 */
export interface Line {
  /**
   * Also influences the time: the length of the name sets the seconds within the minute. Two
   * people who write in the same minute are therefore ordered by the length of their names and not
   * by their order in the list.
   */
  readonly by: MemberName;
  /**
   * Markdown, as a member would type it. A shortcode such as `:mast:` gets its emoji tag
   * automatically if the seed knows a URL for it; otherwise it remains plain text. The URLs of
   * `pictures` are added below the text and don't belong here.
   */
  readonly text: string;
  /** How many days ago, and at which time of that day. */
  readonly at: readonly [daysAgo: number, time: string];
  /**
   * Needed only if another line refers to this one. It must be unique within the channel, because
   * a second line with the same id replaces the first for all lines that follow. It isn't the
   * message's real id, which is known only after the message has been built.
   */
  readonly id?: string;
  /**
   * The `id` of an earlier line in the same channel. The reply then quotes that message and
   * mentions its author. An id that is unknown at that point is ignored, so a typing error shows
   * up only as a message that replies to nothing. Comments in a forum use `commentOn` instead.
   */
  readonly replyTo?: string;
  /** The title of a forum post. */
  readonly title?: string;
  /** The `id` of the post or comment that this one replies to. */
  readonly commentOn?: string;
  /**
   * How many pictures to draw and upload. They are derived from `title`, so a line with pictures
   * should have one: two lines without a title would get the same pictures.
   */
  readonly pictures?: number;
  /** For messages that aren't plain text. */
  readonly kind?: number;
  /**
   * Added after the tags that the seed makes itself for replies, titles, bots and emoji. They are
   * used for ordinary messages and comments, but not for polls.
   */
  readonly tags?: string[][];
  /** The members who chose each emoji. */
  readonly reactions?: Readonly<Record<string, readonly MemberName[]>>;
  /** The members who chose each answer. The text is the poll's question. */
  readonly poll?: Readonly<Record<string, readonly MemberName[]>>;
  /** The bot that should run the text as a command. */
  readonly bot?: MemberName;
  /** Terms that the author explains to others. */
  readonly definitions?: readonly {
    /**
     * These three fields are copied unchanged into the stored definition. The seed adds the rest,
     * with the author's public key both as the author and as the id, and passes the definitions
     * along only with this one message, so other lines by the same author don't have them.
     */
    readonly term: string;
    readonly forms: readonly string[];
    readonly meaning: string;
  }[];
  /** The text after the author's edit. */
  readonly editedTo?: string;
  /** The channels in which staff have placed the message. */
  readonly under?: readonly string[];
}

/**
 * Describes a channel both as an entry in the community's structure and as a conversation.
 * `writeEditions` uses everything except the lines, and `writeConversation` uses the name and the
 * lines. Since the id comes from the name, the name is also what `below` and a line's `under` must
 * contain, spelled in exactly the same way.
 */
export interface SeedChannel {
  /** The channel's id is derived from its name. "chat" is the main channel. */
  readonly name: string;
  /**
   * Public channels use it twice, as the short topic and as the longer description in the details.
   * If it is missing, both are simply absent from the channel's content.
   */
  readonly topic?: string;
  /**
   * The categories aren't declared anywhere else. They are created from the values that occur in
   * `CHANNELS`, in the order of their first appearance. A channel without one, such as "chat",
   * stands outside the categories.
   */
  readonly category?: 'Rooftop' | 'Workshop';
  /**
   * Without it, the channel is an ordinary chat. Members subscribe to forums as they do to chats,
   * but not to voice channels. The view doesn't change how the lines are written: a forum post is
   * a line with a `title`, and its answers need `commentOn`.
   */
  readonly view?: 'forum' | 'voice';
  /** The channel's parent in the tree of topics. */
  readonly below?: string;
  /** The channel's name in other languages. */
  readonly names?: Readonly<Record<string, string>>;
  /**
   * The drawing is always made from the same seed, so all channels with this flag show the same
   * picture. Each one is encrypted and uploaded separately, though. It has no effect on the
   * private channel, whose details aren't written.
   */
  readonly hasPicture?: boolean;
  /**
   * Written from top to bottom. A line must come after the one that it refers to, even if the
   * times would allow another order. May be empty, as for voice channels, which then exist without
   * any messages.
   */
  readonly lines: readonly Line[];
}

/**
 * Is appended to a message whose text ends with an empty line, because the opening fence has to
 * stand at the beginning of a line to be recognised as a code block.
 */
const CODE =
  '```py\n# every line begins with the same seven pulses\nstart = find_sync(line)\nrow = line[start:start + 2080]\n```';

/** An ecash token from a mint that doesn't exist. */
const TOKEN = `cashuA${Buffer.from(
  JSON.stringify({
    token: [
      {
        mint: 'https://mint.example',
        proofs: [
          { amount: 16, secret: 'van' },
          { amount: 5, secret: 'petrol' },
        ],
      },
    ],
    unit: 'sat',
    memo: 'Petrol',
  }),
).toString('base64url')}`;

/** How the last message of the main chat begins. */
export const LAST_WORDS = 'I bring the long cable.';

/**
 * The order here is the order in which the app lists the channels, and it also decides which
 * category comes first. Times count back from the moment of seeding, so `[0, '07:05']` means
 * today, and such a line is moved into the last hour if that time is still to come. No line may be
 * older than the community, which is 30 days old. The last line of "chat" must remain the latest
 * one there and begin with `LAST_WORDS`. Whoever adds a later message has to move that constant to
 * it. A name in `below` or `under` isn't checked against this list.
 */
export const CHANNELS: readonly SeedChannel[] = [
  {
    name: 'chat',
    topic: 'Everything that fits nowhere else',
    lines: [
      {
        by: 'owner',
        at: [4, '08:12'],
        text: 'Morning. The wind took the small dish last night, the big one stood. Coffee first, ladder second.',
      },
      {
        by: 'bob',
        at: [4, '08:20'],
        text: 'I heard it from three streets away and hoped it was somebody else’s dish.',
        reactions: { '😂': ['owner', 'lin', 'sven'] },
      },
      { by: 'sven', at: [4, '08:31'], text: 'I have the long ladder in the van. Can be there at ten.' },
      {
        by: 'owner',
        at: [4, '08:33'],
        text: 'You are the best of us, Sven.',
        reactions: { '🪜': ['bob', 'alice'], '❤️': ['sven'] },
      },
      {
        by: 'greta',
        at: [4, '09:05'],
        text: 'Forty knots from the southwest, gusting fifty-five. In my day we called that a reason to stay in the harbour.',
      },
      {
        by: 'lin',
        at: [4, '12:47'],
        id: 'solder',
        under: ['chat', 'build-logs'],
        text: 'Question from the newest member: is it normal that solder sticks to everything except the place where I want it?',
      },
      {
        by: 'tomas',
        at: [4, '12:49'],
        replyTo: 'solder',
        under: ['chat', 'build-logs'],
        text: 'Completely normal. Heat the **pad**, not the solder. Count to two, then touch.',
      },
      {
        by: 'amara',
        at: [4, '12:55'],
        text: 'My students have the same question every year. Flux is the answer, and patience, but mostly flux.',
        reactions: { '👍': ['lin', 'tomas', 'ines', 'owner'] },
      },
      {
        by: 'lin',
        at: [4, '15:30'],
        text: 'It worked! Ugly, but it conducts.',
        reactions: { '🎉': ['tomas', 'amara', 'owner', 'alice', 'bob', 'yuki'] },
      },
      {
        by: 'alice',
        at: [3, '06:48'],
        text: 'Sunrise pass was worth getting up for. I put the picture into the weather channel.',
      },
      {
        by: 'jules',
        at: [3, '09:15'],
        text: 'The newsletter is out: *“Fifty-five knots and a ladder”*. Three pages, one photograph, no advertising.',
      },
      {
        by: 'mateo',
        at: [3, '09:17'],
        text: 'I read it on the night bus home. The part about the kettle made me laugh out loud, and the driver looked at me.',
      },
      {
        by: 'yuki',
        at: [3, '13:02'],
        id: 'map',
        text: 'I am drawing a map of who can see which part of the sky from home. If you want to be on it, tell me:\n\n1. which floor you live on\n2. which way your balcony looks\n3. what stands in the way',
      },
      {
        by: 'farid',
        at: [3, '13:10'],
        replyTo: 'map',
        text: 'Fourth floor, east, and a church tower that was there first.',
      },
      {
        by: 'bob',
        at: [3, '13:12'],
        replyTo: 'map',
        text: 'Ground floor, courtyard. I can see one cloud at a time.',
        reactions: { '☁️': ['yuki', 'greta'], '😂': ['farid', 'lin', 'mateo', 'jules'] },
      },
      { by: 'ines', at: [3, '13:40'], text: 'Top floor, all directions, and the neighbours think I am a spy.' },
      {
        by: 'owner',
        at: [2, '10:00'],
        id: 'thursday',
        text: 'Thursday evening we put up the new mast. We need:\n\n- two people who are not afraid of heights\n- one who is, and holds the ladder\n- somebody with soup',
      },
      { by: 'greta', at: [2, '10:06'], replyTo: 'thursday', text: 'Soup is mine. Lentils, and nobody argues.' },
      { by: 'sven', at: [2, '10:09'], text: 'Heights.' },
      {
        by: 'alice',
        at: [2, '10:11'],
        text: 'Heights too, if I may take the camera.',
        reactions: { '📷': ['owner', 'jules'] },
      },
      { by: 'bob', at: [2, '10:15'], text: 'I hold ladders professionally.' },
      {
        by: 'tomas',
        at: [2, '18:22'],
        text: 'Does anyone still have the crimping tool? It was in the blue box, the blue box is here, the tool is not.',
      },
      {
        by: 'farid',
        at: [2, '18:41'],
        text: 'It is in my bag. It has been in my bag since October. I am sorry.',
        editedTo: 'It is in my bag. It has been in my bag since October. I am sorry, I bring it on Thursday.',
      },
      { by: 'tomas', at: [2, '18:42'], text: 'Forgiven. The bag owes me a biscuit.' },
      {
        by: 'amara',
        at: [1, '08:30'],
        text: 'My class named the evening satellite **Gunnar**. Please use the correct name from now on.',
        reactions: { '🛰️': ['mateo', 'alice', 'ines', 'owner', 'lin'], '🫡': ['greta', 'bob'] },
      },
      { by: 'mateo', at: [1, '08:34'], text: 'Gunnar was four seconds late tonight. I wrote it into his file.' },
      {
        by: 'ines',
        at: [1, '11:20'],
        text: 'For everybody whose pictures come out slanted, this is all it takes:\n\n' + CODE,
      },
      {
        by: 'lin',
        at: [1, '11:26'],
        text: 'I understood the comment! Progress.',
        reactions: { '👏': ['ines', 'tomas', 'amara'] },
      },
      {
        by: 'jules',
        at: [1, '16:05'],
        text: 'Film night on Sunday. No spoilers please, but ||the lighthouse keeper did it|| and it is still good.',
        reactions: { '🙈': ['yuki', 'bob', 'lin'] },
      },
      { by: 'greta', at: [1, '16:11'], text: 'I knew it. It is always the lighthouse keeper.' },
      {
        by: 'yuki',
        at: [1, '20:45'],
        text: 'The map has fourteen balconies now. Together we see the sky from 7° upwards, everywhere except behind Farid’s church.',
      },
      {
        by: 'owner',
        at: [0, '07:05'],
        id: 'tonight',
        text: 'Tonight’s pass is at 21:40, 68° over the ridge. If the clouds hold off we get the whole coast.',
      },
      {
        by: 'alice',
        at: [0, '07:09'],
        replyTo: 'tonight',
        text: 'I’ll record from the roof. Who has the spare antenna?',
      },
      {
        by: 'bob',
        at: [0, '07:21'],
        text: 'Me. I sanded the handle, it no longer bites.',
        reactions: { '🪵': ['alice', 'owner'] },
      },
      { by: 'farid', at: [0, '07:24'], text: `${LAST_WORDS} Ours only reaches the stairs.` },
    ],
  },
  {
    name: 'noticeboard',
    topic: 'Dates, keys and who has them',
    lines: [
      {
        by: 'owner',
        at: [4, '18:00'],
        text: 'House rules, short version: switch off the iron, lock the roof door, write down what you borrowed.',
      },
      {
        by: 'owner',
        at: [2, '10:02'],
        text: 'New mast on **Thursday, 18:00**. Meeting point is the bicycle shed.',
        reactions: { '✅': ['sven', 'alice', 'bob', 'greta', 'farid'] },
      },
      { by: 'jules', at: [1, '09:00'], text: 'Film night on Sunday at eight. Bring a cushion, the chairs are honest.' },
    ],
  },
  {
    name: 'weather-pictures',
    category: 'Rooftop',
    names: { de: 'Wetterbilder', es: 'Fotos del tiempo' },
    hasPicture: true,
    topic: 'Passes over the coast and what we caught of them',
    lines: [
      {
        by: 'alice',
        at: [3, '06:45'],
        id: 'low',
        text: 'Sunrise pass, 41° in the east. The swirl west of the cape is the low that gave us the hail.',
      },
      {
        by: 'greta',
        at: [3, '07:30'],
        replyTo: 'low',
        text: 'Lay yesterday’s pass over it and you can watch it turn.',
      },
      {
        by: 'ines',
        at: [3, '08:10'],
        text: 'A little noise while it climbed, then clean to the horizon. What gain did you use?',
      },
      { by: 'alice', at: [3, '08:12'], text: '`32 dB`, and I held my breath.', reactions: { '😮‍💨': ['ines', 'mateo'] } },
      {
        by: 'mateo',
        at: [1, '03:14'],
        text: 'Three in the morning, nobody on the band, the whole coast without a cloud. You all slept through the best one.',
      },
      {
        by: 'yuki',
        at: [1, '07:50'],
        text: 'I didn’t sleep, I was drawing it.',
        reactions: { '💙': ['mateo', 'alice'] },
      },
    ],
  },
  {
    name: 'antennas',
    category: 'Rooftop',
    topic: 'Wire, wind and why it doesn’t work',
    lines: [
      {
        by: 'tomas',
        at: [3, '19:00'],
        text: 'Measured the new one: 1.3 to 1 at 137 MHz. I did nothing special, which worries me.',
      },
      {
        by: 'ines',
        at: [3, '19:12'],
        text: 'Don’t touch it. Don’t even look at it.',
        reactions: { '😂': ['tomas', 'bob', 'lin'] },
      },
      {
        by: 'sven',
        at: [1, '17:25'],
        text: 'Clamps for the mast have arrived. Stainless, as Greta asked, twice.',
        under: ['spare-parts'],
      },
    ],
  },
  {
    name: 'pass-times',
    category: 'Rooftop',
    below: 'weather-pictures',
    topic: 'When to look up',
    lines: [
      {
        by: 'mateo',
        at: [0, '05:50'],
        text: 'Today:\n\n- 09:12, 34° west\n- 19:58, 22° east\n- **21:40, 68° over the ridge**',
      },
    ],
  },
  {
    name: 'how-to',
    category: 'Rooftop',
    view: 'forum',
    topic: 'Written once, so that nobody has to ask twice',
    lines: [
      {
        by: 'ines',
        at: [6, '19:10'],
        id: 'first-pass',
        title: 'Your first picture from a passing satellite',
        pictures: 5,
        text: 'You need an hour, a receiver and **two metres of wire**.\n\n1. Look up the next pass above 30°.\n2. Tune to 137.1 MHz ten minutes early.\n3. Record until the hiss returns.',
        reactions: { '🛰️': ['alice', 'lin', 'mateo'] },
      },
      {
        by: 'lin',
        at: [6, '20:02'],
        id: 'which-wire',
        commentOn: 'first-pass',
        text: 'Does it matter which wire?',
      },
      {
        by: 'tomas',
        at: [6, '20:15'],
        id: 'any-wire',
        commentOn: 'which-wire',
        text: 'Copper, and straight. The rest is superstition.',
        reactions: { '😂': ['ines', 'bob'] },
      },
      { by: 'lin', at: [5, '07:40'], commentOn: 'any-wire', text: 'It worked with a coat hanger.' },
      { by: 'alice', at: [5, '08:00'], commentOn: 'first-pass', text: 'I printed this and put it beside the ladder.' },
      {
        by: 'greta',
        at: [5, '09:30'],
        id: 'knots',
        title: 'Three knots that hold an antenna in a gale',
        pictures: 1,
        text: 'Bowline, clove hitch, and the one my uncle never named. Tie them in daylight first.',
      },
      { by: 'sven', at: [1, '18:05'], commentOn: 'knots', text: 'The mast is still up. I owe your uncle a beer.' },
      {
        by: 'farid',
        at: [3, '12:00'],
        title: 'Where everything is in the blue box',
        text: 'Top: connectors. Middle: more connectors. Bottom: the crimping tool, from now on.',
      },
    ],
  },
  {
    name: 'build-logs',
    category: 'Workshop',
    topic: 'What is on the bench',
    lines: [
      {
        by: 'bob',
        at: [2, '14:00'],
        text: 'The rotator sits in an oak box now. It turns more quietly and looks like a very serious cake.',
      },
      {
        by: 'lin',
        at: [1, '14:20'],
        text: 'First amplifier finished. It amplifies. Mostly hum, but with conviction.',
        reactions: { '🔊': ['bob', 'tomas', 'ines'] },
      },
    ],
  },
  {
    name: 'spare-parts',
    category: 'Workshop',
    below: 'build-logs',
    topic: 'Have, need, found in a drawer',
    lines: [
      { by: 'farid', at: [3, '10:30'], text: 'Have: nine N connectors. Need: an explanation why there are nine.' },
      {
        by: 'amara',
        at: [2, '15:45'],
        text: 'School is throwing out two oscilloscopes. They are heavy, they are old, they are ours if somebody has a car.',
      },
      { by: 'sven', at: [2, '15:47'], text: 'Somebody has a van.' },
      {
        by: 'amara',
        at: [2, '15:52'],
        text: 'When do we fetch them?',
        poll: {
          'Friday after school': ['sven', 'bob', 'lin'],
          'Saturday morning': ['owner'],
          'After the rain': ['greta'],
        },
      },
      { by: 'sven', at: [2, '15:55'], bot: 'kettle', text: '/wind knots' },
      { by: 'kettle', at: [2, '15:55'], text: 'Eleven knots from the west. The van will not notice.' },
      { by: 'alice', at: [2, '15:57'], text: 'The :mast: will.' },
      { by: 'farid', at: [2, '16:10'], text: `For the petrol:\n\n${TOKEN}` },
    ],
  },
  // `seedCards` writes its messages.
  { name: 'show-and-tell', category: 'Workshop', topic: 'Things worth a closer look', lines: [] },
  { name: 'on-air', category: 'Rooftop', topic: 'Talk while you climb', view: 'voice', lines: [] },
  { name: 'workbench', category: 'Workshop', topic: 'Hands full, ears free', view: 'voice', lines: [] },
];

/** Only organisers have access. */
export const PRIVATE_CHANNEL: SeedChannel = {
  name: 'key-holders',
  topic: 'Roof keys and other secrets',
  lines: [
    {
      by: 'owner',
      at: [2, '21:00'],
      text: 'The new roof key is with Alice. The old one goes to Bob, who will make a nicer handle for it.',
    },
    { by: 'alice', at: [2, '21:03'], text: 'Confirmed, it is on the hook behind the clouds.' },
  ],
};

/**
 * Decides three things at once: who is granted the role, who finds the control root in their
 * community list, and who gets the private channel's key. A further name here receives all of them
 * without any other change. The owner is left out on purpose of the role but is treated like an
 * organiser when the keys are handed out. Whoever writes in the private channel should be the
 * owner or one of these, because the seed doesn't check whether an author has its key.
 */
export const ORGANISERS: readonly MemberName[] = ['alice', 'bob'];
