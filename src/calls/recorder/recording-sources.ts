// Selects the voices to record. Excludes people who object and connections whose owner isn't certain.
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

/** One source per person. The local device comes first, because it has the user's voice in original quality. */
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
