// The contents of a workspace: a team that builds a boat, with its channels and discussions.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { MediaServer } from '../media-server.ts';
import type { MemoryRelay } from '../relay.ts';
import type { Line } from '../seed-conversation.ts';
import { memberNamed, type MemberName } from '../seed-members.ts';
import { NEW_GROUP, nowSecs, type RelayRole } from './group-rules.ts';
import type { WorkspaceRules } from './workspace-rules.ts';
import { drawPictureOf, type Talk, type TalkPlace, writeTalk } from './write-talk.ts';

/**
 * One channel as written down here. Talk brings the id, the lines and the kinds of the messages,
 * and the fields below describe the channel itself.
 */
interface SeedChannel extends Talk {
  readonly name?: string;
  /**
   * Ends up in the channel's t tag. Without it, the channel is a stream.
   */
  readonly type?: 'stream' | 'forum' | 'workflow';
  /**
   * Added after the tags that every channel gets. Marks such as private belong here as well.
   */
  readonly tags?: readonly string[][];
  /**
   * If left out, everybody in ROLES is a member, including the bot.
   */
  readonly members?: readonly MemberName[];
}

const DAY = 86_400;
/**
 * Has to lie further back than the oldest message, which is 30 days old and in winter-storage.
 */
const FOUNDED_SECS = 60 * DAY;
/**
 * Used twice: the forum writes its posts with this kind, and votes() looks for them by it.
 */
const POST_KIND = 45_001;
const VOTE_KIND = 45_002;
const COMMENT_KIND = 45_003;

/**
 * Roles in the workspace as a whole. The names also serve as the default members of a channel.
 * Roles within a channel are separate and come from rolesOf, where the owner is an admin and
 * Kettle is a bot.
 */
const ROLES: Readonly<Partial<Record<MemberName, RelayRole>>> = {
  owner: 'owner',
  sven: 'admin',
  alice: 'member',
  bob: 'member',
  ines: 'member',
  lin: 'member',
  amara: 'member',
  greta: 'member',
  kettle: 'member',
};
/**
 * The same roles by public key. The server passes this map to the workspace's rules before
 * anything is seeded.
 */
export const PEOPLE: ReadonlyMap<string, RelayRole> = new Map(
  Object.entries(ROLES).map(([name, role]) => [memberNamed(name as MemberName).pubkey, role]),
);

/**
 * The text of a message in engine-room. The file tag of that message repeats the path given here,
 * so change both together.
 */
const DIFF = `diff --git a/steering/tiller.py b/steering/tiller.py
--- a/steering/tiller.py
+++ b/steering/tiller.py
@@ -12,19 +12,22 @@ def steer(wind, tide):
     course = harbour.bearing()
-    if wind > 40:
-        shout("reef!")
+    # Shouting has not helped so far.
+    if wind > 30:
+        reef()
     drift = tide.speed * tide.angle

-    return course - drift
+    if drift > course:
+        return anchor()
+    return course - drift


 def anchor():
-    drop(1)
+    drop(2)
     wait(kettle)

     return None
`;

/**
 * The definition that opens the channel launches. The messages of the run two days ago follow its
 * steps by name, such as bungs and bungs again, so a renamed step has to be renamed there too.
 */
const WORKFLOW = `name: "Launch checklist"
on: high_tide
steps:
  - check: bungs
  - check: bungs again
  - ask: Greta
  - slide: gently
`;

/**
 * Makes one line about a huddle. The lines of a huddle are tied together only by the id inside the
 * JSON text. Those of keel lie two days back, those of any other id are from today. If who is
 * given, a p tag names that person.
 */
const huddle = (id: string, kind: number, by: MemberName, time: string, who?: MemberName): Line => ({
  by,
  at: [id === 'keel' ? 2 : 0, time],
  kind,
  text: JSON.stringify({ ephemeral_channel_id: id }),
  tags: who ? [['p', memberNamed(who).pubkey]] : [],
});

/**
 * Some texts here are needed elsewhere. The topic of general is repeated in a notice that
 * seedWorkspace posts, and votes() finds the posts in names by their first bold word. In
 * engine-room, the huddle keel ends with a line of kind 48_103, while propeller has none.
 */
const CHANNELS: readonly SeedChannel[] = [
  {
    id: 'general',
    name: 'general',
    tags: [
      ['about', 'Everything about the boat that is not about money'],
      ['topic', 'She floats on Saturday'],
    ],
    lines: [
      {
        by: 'owner',
        at: [6, '09:00'],
        kind: 40_100,
        text: '# The boat\n\n- **Length:** 6.2 metres, measured twice\n- **Colour:** still open\n- **Name:** see the forum, and be kind\n\nWhoever was last turns off the glue pot.',
      },
      { by: 'owner', at: [5, '08:30'], text: 'Planks are here. They smell better than all of us.' },
      {
        by: 'ines',
        at: [5, '08:41'],
        id: 'colour',
        text: 'Can we please decide on a colour before the paint dries out?',
      },
      { by: 'sven', at: [5, '08:44'], commentOn: 'colour', text: 'Blue.' },
      { by: 'amara', at: [5, '08:45'], commentOn: 'colour', text: 'Which of the nine?' },
      {
        by: 'bob',
        at: [5, '08:52'],
        commentOn: 'colour',
        text: 'The one that was on offer.',
        reactions: { '💙': ['sven', 'amara', 'ines'] },
      },
      {
        by: 'greta',
        at: [3, '10:15'],
        text: 'I have inspected the hull. I found nothing, and I looked for an hour.',
        reactions: { '🎉': ['owner', 'bob', 'sven', 'lin'] },
      },
      { by: 'kettle', at: [3, '10:16'], text: 'The water is ready. So is the tide, at 13:20.' },
      {
        by: 'lin',
        at: [1, '15:05'],
        text: 'I glued the oar to the bench.',
        editedTo: 'I glued the oar to the bench. It is off again, the bench is longer now.',
      },
      {
        by: 'alice',
        at: [0, '07:30'],
        pictures: 1,
        text: 'First light on the new paint. :varnish: Looks like a boat from here.',
      },
    ],
  },
  {
    id: 'engine-room',
    name: 'engine-room',
    tags: [['about', 'Things that turn, and the program that turns them']],
    lines: [
      {
        by: 'ines',
        at: [4, '14:00'],
        text: 'The tiller program steers into the wind. Always. Like a dog to its dinner.',
      },
      {
        by: 'ines',
        at: [4, '16:30'],
        kind: 40_008,
        text: DIFF,
        tags: [
          ['repo', 'boat-shed/steering'],
          ['commit', '7c1f0e92ab54'],
          ['file', 'steering/tiller.py'],
          ['description', 'Reef earlier, shout less'],
        ],
      },
      { by: 'lin', at: [4, '16:42'], text: 'Two anchors?' },
      { by: 'ines', at: [4, '16:43'], text: 'Have you met this harbour?' },
      huddle('keel', 48_100, 'sven', '11:00'),
      huddle('keel', 48_101, 'sven', '11:00', 'sven'),
      huddle('keel', 48_101, 'bob', '11:02', 'bob'),
      huddle('keel', 48_103, 'sven', '11:40'),
      huddle('propeller', 48_100, 'ines', '07:40'),
      huddle('propeller', 48_101, 'ines', '07:40', 'ines'),
      huddle('propeller', 48_101, 'lin', '07:42', 'lin'),
    ],
  },
  {
    id: 'names',
    name: 'names',
    type: 'forum',
    kind: POST_KIND,
    commentKind: COMMENT_KIND,
    tags: [['about', 'What shall we call her?']],
    lines: [
      {
        by: 'amara',
        at: [6, '17:00'],
        id: 'gunnar',
        text: '**Gunnar the Second.** My class insists, and there are twenty-three of them.',
      },
      { by: 'bob', at: [6, '17:20'], id: 'why second', commentOn: 'gunnar', text: 'What happened to the first?' },
      { by: 'amara', at: [6, '17:22'], commentOn: 'why second', text: 'He is in orbit.' },
      { by: 'bob', at: [5, '12:00'], id: 'splinter', text: '**Splinter.** Honest, short, and I have the scars.' },
      { by: 'greta', at: [4, '09:30'], id: 'patience', text: '**Patience.** You will need it with this crew.' },
      { by: 'owner', at: [4, '10:00'], commentOn: 'patience', text: 'I would sail in her.' },
    ],
  },
  {
    id: 'launches',
    name: 'launches',
    type: 'workflow',
    tags: [['about', 'Every launch, step by step']],
    lines: [
      { by: 'sven', at: [8, '12:00'], kind: 30_620, text: WORKFLOW, tags: [['d', 'launch']] },
      { by: 'lin', at: [2, '12:58'], kind: 46_020, text: 'High tide, dinghy first' },
      { by: 'kettle', at: [2, '12:59'], kind: 46_001, text: '' },
      { by: 'kettle', at: [2, '13:01'], kind: 46_003, text: 'bungs: both in' },
      { by: 'kettle', at: [2, '13:03'], kind: 46_004, text: 'bungs again: one on the workbench' },
      { by: 'kettle', at: [2, '13:05'], kind: 46_010, text: 'Greta, may she float?' },
      { by: 'greta', at: [2, '13:15'], kind: 46_011, text: 'With both bungs' },
      { by: 'kettle', at: [2, '13:22'], kind: 46_005, text: 'She floats' },
      { by: 'lin', at: [2, '13:30'], text: 'I have taken the bung off my key ring. Lesson learned.' },
    ],
  },
  {
    id: 'petty-cash',
    name: 'petty-cash',
    tags: [['private'], ['about', 'What it has cost so far. Sit down first.']],
    members: ['owner', 'sven', 'bob'],
    lines: [
      { by: 'sven', at: [7, '19:00'], text: 'Varnish: more than the wood. I checked the receipt in daylight.' },
      { by: 'owner', at: [7, '19:12'], text: 'Then she will at least shine.' },
    ],
  },
  {
    id: 'winter-storage',
    name: 'winter-storage',
    tags: [
      ['archived', 'true'],
      ['about', 'Where everything was until spring'],
    ],
    lines: [
      { by: 'greta', at: [30, '10:00'], text: 'Sails dry, mast under the roof, mice informed.' },
      { by: 'owner', at: [20, '09:00'], text: 'Everything is out again. Thank you, mice.' },
    ],
  },
];

/**
 * There is no list of participants. Whoever has a line takes part, so a silent person can't be
 * added here.
 */
const CONVERSATIONS: readonly (readonly Line[])[] = [
  [
    { by: 'owner', at: [2, '18:20'], text: 'Could you make a box for the compass? It keeps pointing at the stove.' },
    { by: 'bob', at: [2, '18:31'], text: 'Box, yes. The stove is your business.' },
  ],
  [
    { by: 'alice', at: [1, '12:10'], text: 'Your oar is in my photograph. It has never looked better.' },
    { by: 'bob', at: [1, '12:25'], text: 'It was its first day out.' },
  ],
  [
    { by: 'sven', at: [3, '20:00'], text: 'Surprise for Greta: a brass plate with her name. Not a word to her.' },
    { by: 'alice', at: [3, '20:02'], text: 'I can engrave.' },
    { by: 'bob', at: [3, '20:05'], text: 'I can keep quiet.' },
    { by: 'owner', at: [3, '20:06'], text: 'That would be new.' },
  ],
];
/** Alice has hidden this conversation. */
const OLD_CONVERSATION: readonly Line[] = [
  { by: 'lin', at: [25, '09:00'], text: 'Do you still need the small clamp?' },
  { by: 'alice', at: [25, '09:30'], text: 'You can keep it.' },
];

/**
 * The key is how a post's bold title begins: Gunnar finds the post that starts with **Gunnar the
 * Second. Each person stands on one side only, as votes() makes an event for each name without
 * comparing the lists.
 */
const VOTES: Readonly<Record<string, readonly [up: readonly MemberName[], down: readonly MemberName[]]>> = {
  Gunnar: [['amara', 'alice', 'lin', 'ines'], ['greta']],
  Splinter: [['bob'], ['owner', 'sven']],
  Patience: [['greta', 'owner', 'sven'], []],
};

/**
 * What seedWorkspace works on. There are two ways to store pictures: media takes those for the
 * emoji, and putPicture those in messages.
 */
interface Places {
  readonly relay: MemoryRelay;
  readonly rules: WorkspaceRules;
  readonly media: MediaServer;
  /** Stores a picture that only members can open, and returns its URL. */
  readonly putPicture: (bytes: Uint8Array) => string;
}

/**
 * Works in a fixed order: channels first, then the votes, which need the posts on the relay, then
 * the conversations and the emoji. All of it happens without waiting, so the workspace is complete
 * on return.
 */
export function seedWorkspace({ media, putPicture, relay, rules }: Places): void {
  const foundedSecs = nowSecs() - FOUNDED_SECS;
  const talk: TalkPlace = { isWorkspace: true, relay: relay.url, nowMs: Date.now(), putPicture };
  // The cast holds because ROLES can only have member names as keys.
  const everybody = Object.keys(ROLES) as MemberName[];
  for (const channel of CHANNELS) {
    // A channel with its own list, such as petty-cash, has only those people as members.
    const { id, members = everybody, name = id, tags = [], type = 'stream' } = channel;
    relay.add(...writeTalk(channel, talk));
    // Each channel is marked restricted, whatever its type. The channel's own tags come last.
    rules.groups.found(
      {
        ...NEW_GROUP,
        id,
        tags: [['name', name], ['t', type], ['restricted'], ...tags],
        members: new Map(members.map((each) => [memberNamed(each).pubkey, rolesOf(each)])),
      },
      foundedSecs,
    );
    // Dated to the founding, so that this notice is older than all messages of the channel.
    rules.post(id, { type: 'channel_created', actor: memberNamed('owner').pubkey }, foundedSecs);
  }
  // Fits the topic tag that general already has. This call only adds the notice about it, dated
  // four days back.
  rules.post(
    'general',
    { type: 'topic_changed', actor: memberNamed('sven').pubkey, topic: 'She floats on Saturday' },
    nowSecs() - 4 * DAY,
  );
  // Has to follow the loop. Before that, the forum posts are not among the relay's events, and
  // votes() would return nothing.
  relay.add(...votes(relay.events));
  // Opens a conversation, writes its lines and returns its id.
  const converse = (lines: readonly Line[]) => {
    // Several lines by one person count once, and the order is that of the first line. In the last
    // of CONVERSATIONS this gives Sven, Alice, Bob and the owner.
    const people = [...new Set(lines.map(({ by }) => memberNamed(by).pubkey))];
    // The id comes from the rules and is needed before writing, because the lines are written for
    // that id.
    const id = rules.openConversation(people, foundedSecs);
    relay.add(...writeTalk({ id, lines }, talk));
    return id;
  };
  for (const lines of CONVERSATIONS) converse(lines);
  // The inner call runs first, so the conversation already has its two messages when it is hidden.
  // It is hidden for Alice alone, Lin still has it.
  rules.hideConversation(memberNamed('alice').pubkey, converse(OLD_CONVERSATION));
  // Alice's message in general uses :varnish:, so that name has to stay in this list.
  const emoji = ['varnish', 'plank', 'bung'].map((name) => [
    'emoji',
    name,
    media.put(drawPictureOf(name), 'image/png', memberNamed('sven').pubkey),
  ]);
  const tags = [['d', 'velk:custom-emoji'], ['title', 'Boat shed'], ...emoji];
  // An event of this kind is identified by its author and its d tag. Signing another one with both
  // the same would replace this set.
  relay.add(memberNamed('sven').sign({ kind: 30_030, content: '', tags, created_at: foundedSecs }));
}

/**
 * Roles within a channel. Anybody not named here gets an empty list and is an ordinary member.
 */
const rolesOf = (name: MemberName): string[] =>
  name === 'kettle' ? ['bot'] : name === 'owner' || name === 'sven' ? ['admin'] : [];

/**
 * Turns VOTES into signed events. It reads the posts from the given events, because their ids
 * exist only after signing.
 */
function votes(events: readonly NostrEvent[]): NostrEvent[] {
  return Object.entries(VOTES).flatMap(([name, [up, down]]) => {
    // The kind is checked too, so that a comment with the same beginning is not taken for the
    // post.
    const post = events.find(({ content, kind }) => kind === POST_KIND && content.startsWith(`**${name}`));
    // A name without a post is passed over silently. If a title in the forum changes and its key
    // in VOTES doesn't, the votes are gone without an error.
    if (!post) return [];
    const tags = [
      ['h', 'names'],
      ['e', post.id],
      ['p', post.pubkey],
    ];
    // Votes in favour come first, and the index sets each one a second after the last. For Gunnar,
    // the four in favour are dated 600 to 603 seconds after the post, and Greta's vote against 604
    // seconds after it.
    return [...up.map((voter) => ['+', voter] as const), ...down.map((voter) => ['-', voter] as const)].map(
      ([content, voter], index) =>
        memberNamed(voter).sign({ kind: VOTE_KIND, content, tags, created_at: post.created_at + 600 + index }),
    );
  });
}
