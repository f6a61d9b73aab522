import { expect, test } from 'vitest';
import type { CallIdentity } from '../types.ts';
import { selectRecordingSources } from './recording-sources.ts';

const track = (id: string, readyState: MediaStreamTrackState = 'live') => ({ id, readyState }) as MediaStreamTrack;
const PEOPLE: Readonly<Record<string, CallIdentity>> = {
  'ana-phone': { pubkey: 'ana', verified: true, role: 'member' },
  'ana-here': { pubkey: 'ana', verified: true, role: 'member' },
  'ana-screen': { pubkey: 'ana', verified: true, role: 'screen-share' },
  bob: { pubkey: 'bob', verified: true, role: 'member' },
  refuser: { pubkey: 'refuser', verified: true, role: 'member' },
  silenced: { pubkey: 'silenced', verified: true, role: 'member' },
};

test('selectRecordingSources returns each user once, except unverified, silenced or refusing ones', () => {
  const heard = ['ana-phone', 'bob', 'ana-here', 'ana-screen', 'refuser', 'silenced', 'stranger'].map((identity) => ({
    identity,
    isLocal: identity === 'ana-here',
    micTrack: track(identity),
  }));
  const gone = [
    { identity: 'bob', isLocal: false, micTrack: track('gone', 'ended') },
    { identity: 'bob', isLocal: false, micTrack: undefined },
  ];
  const sources = selectRecordingSources([...gone, ...heard], {
    resolveIdentity: (identity) => PEOPLE[identity] ?? { pubkey: identity, verified: false, role: 'member' },
    refusing: new Set(['refuser']),
    displayName: (pubkey) => pubkey.toUpperCase(),
    maySpeak: (pubkey) => pubkey !== 'silenced',
  });
  expect(sources.map(({ key, title, track: { id } }) => [key, title, id])).toEqual([
    ['ana', 'ANA', 'ana-here'],
    ['bob', 'BOB', 'bob'],
  ]);
});
