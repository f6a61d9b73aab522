import { type Room, Track } from 'livekit-client';
import { expect, test } from 'vitest';
import { type RoomParticipant, type RoomTrack, roomState } from '../../rooms/room-state.ts';
import type { CallIdentityResolver } from '../../types.ts';
import { countCallPeople, HEVC_TRACK_NAME } from '../people.ts';
import { planTiles, shareKeysOf, type StageView } from './plan-tiles.ts';

const { Camera, ScreenShare, Microphone } = Track.Source;

/**
 * `ana@phone` belongs to ana; nobody has claimed `?x` yet. `ana@shell` carries the screen that ana's desktop shell
 * sends.
 */
const resolve: CallIdentityResolver = (identity) => {
  const [pubkey = '', device] = identity.split('@');
  return { pubkey, verified: !identity.startsWith('?'), role: device === 'shell' ? 'screen-share' : 'member' };
};

function someone(identity: string, ...sources: (Track.Source | 'announced')[]): RoomParticipant {
  const isShell = identity.endsWith('@shell');
  const tracks = sources.map((source) => ({
    source: source === 'announced' ? ScreenShare : source,
    name: isShell ? HEVC_TRACK_NAME : '',
    track: source === 'announced' ? undefined : {},
    publication: { kind: source === Microphone ? Track.Kind.Audio : Track.Kind.Video },
  })) as unknown as RoomTrack[];
  return { identity, isLocal: identity === 'me@1', tracks } as unknown as RoomParticipant;
}

const VIEW: StageView = {
  resolve,
  watching: new Set(),
  mayVideo: () => true,
  ownScreen: { isShown: false, publisher: undefined },
};
const me = someone('me@1', Microphone);

test.each<[string, RoomParticipant[], Partial<StageView>, string[], string[]]>([
  ['avatars of users without video', [me, someone('ana@1')], {}, ['me@1:avatar', 'ana@1:avatar'], []],
  [
    'every camera, and no avatar of its user',
    [me, someone('ana@1', Camera), someone('ana@2', Camera), someone('ana@3'), someone('?x', Camera)],
    {},
    ['ana@1:camera', 'ana@2:camera', '?x:camera', 'me@1:avatar'],
    [],
  ],
  [
    'one avatar for a user on two devices, and one for each stranger',
    [me, someone('ana@1'), someone('ana@2'), someone('?x'), someone('?y')],
    {},
    ['me@1:avatar', 'ana@1:avatar', '?x:avatar', '?y:avatar'],
    [],
  ],
  [
    'an invitation for each shared screen that is not watched',
    [me, someone('ben@1', 'announced'), someone('ana@1', ScreenShare)],
    {},
    ['ben:stream-invite', 'ana:stream-invite', 'me@1:avatar', 'ben@1:avatar', 'ana@1:avatar'],
    ['ana', 'ben'],
  ],
  [
    'a watched screen, and always the user’s own screen',
    [someone('me@1', ScreenShare), someone('ana@1', ScreenShare)],
    { watching: new Set(['ana']) },
    ['me@1:screen_share', 'ana@1:screen_share', 'me@1:avatar', 'ana@1:avatar'],
    ['ana'],
  ],
  [
    'no video and no invitation of a user without video permission',
    [me, someone('ana@1', Camera, ScreenShare)],
    { mayVideo: (pubkey) => pubkey !== 'ana', watching: new Set(['ana']) },
    ['me@1:avatar', 'ana@1:avatar'],
    [],
  ],
  [
    'a screen sent by another user’s desktop shell, without a separate avatar',
    [me, someone('ana@1'), someone('ana@shell', ScreenShare)],
    { watching: new Set(['ana']) },
    ['ana@shell:screen_share', 'me@1:avatar', 'ana@1:avatar'],
    ['ana'],
  ],
  [
    'the user’s own screen as captured, not as received',
    [me, someone('me@shell', ScreenShare)],
    { ownScreen: { isShown: true, publisher: 'me@shell' }, watching: new Set(['me']) },
    ['local:hevc-screen-share', 'me@1:avatar'],
    [],
  ],
])('planTiles returns %s', (_, participants, view, keys, sharers) => {
  const plan = planTiles(participants, { ...VIEW, ...view });
  expect(plan.tiles.map(({ key }) => key)).toEqual(keys);
  expect(plan.sharers).toEqual(sharers);
});

test('planTiles ignores audio tracks declared as video, and a second camera', () => {
  const trackOf = (kind: Track.Kind, source: Track.Source, at: number) => [
    `${at}`,
    { kind, source, trackSid: `${at}`, trackName: '', track: { kind } },
  ];
  const { Audio, Video } = Track.Kind;
  const participant = {
    identity: 'ana@1',
    trackPublications: new Map([
      trackOf(Audio, Camera, 1),
      trackOf(Audio, ScreenShare, 2),
      trackOf(Video, Camera, 3),
      trackOf(Video, Camera, 4),
    ] as never),
  };
  const room = {
    localParticipant: { identity: '' },
    remoteParticipants: new Map([['ana@1', participant]]),
    on: () => {},
  };
  const { participants } = roomState(room as unknown as Room);
  const { sharers, tiles } = planTiles(participants, { ...VIEW, watching: new Set(['ana']) });
  expect(sharers).toEqual([]);
  expect(tiles).toMatchObject([{ kind: 'camera', track: { sid: '3' } }]);
});

test('shareKeysOf lists the user’s own screen last', () => {
  const { tiles } = planTiles([me, someone('ana@1', ScreenShare)], {
    ...VIEW,
    watching: new Set(['ana']),
    ownScreen: { isShown: true, publisher: undefined },
  });
  expect(shareKeysOf(tiles)).toEqual(['ana@1:screen_share', 'local:hevc-screen-share']);
});

test('countCallPeople counts users, not devices', () => {
  const devices = [me, someone('ana@1'), someone('ana@2'), someone('ana@shell', ScreenShare), someone('?x')];
  expect(countCallPeople(devices, resolve)).toBe(3);
});
