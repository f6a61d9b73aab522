// Whose voice is recorded. Nobody is who doesn't want it, or whom the call can't be sure of.
import type { CallIdentityResolver, MediaIdentity } from '../types.ts';

export interface RecordingSource {
  /** The person's public key. */
  readonly key: string;
  readonly title: string;
  readonly track: MediaStreamTrack;
}

export interface RecordedParticipant {
  readonly identity: MediaIdentity;
  readonly isLocal: boolean;
  readonly micTrack: MediaStreamTrack | undefined;
}

export interface RecordingRules {
  readonly resolveIdentity: CallIdentityResolver;
  readonly refusing: ReadonlySet<string>;
  readonly displayName: (pubkey: string) => string;
  readonly maySpeak: (pubkey: string) => boolean;
}

/** One for each person. Their own device comes first: there the person's voice is as they have said it. */
export function selectRecordingSources(
  participants: readonly RecordedParticipant[],
  { displayName, maySpeak, refusing, resolveIdentity }: RecordingRules,
): RecordingSource[] {
  const sources = new Map<string, RecordingSource>();
  for (const { identity, micTrack } of participants.toSorted((one, other) => +other.isLocal - +one.isLocal)) {
    if (!identity || micTrack?.readyState !== 'live') continue;
    const { pubkey, role, verified } = resolveIdentity(identity);
    if (!verified || role !== 'member' || refusing.has(pubkey) || sources.has(pubkey) || !maySpeak(pubkey)) continue;
    sources.set(pubkey, { key: pubkey, title: displayName(pubkey), track: micTrack });
  }
  return [...sources.values()];
}
