import { isRecord } from '#src/core/shapes.ts';
import { parseSovraMembership, SOVRA_METADATA_KEY, type ProfileContent, type SovraMembership } from './membership.ts';

/** The profile with this membership, or without any. A hidden badge stays hidden. */
export function setSovraMembership(
  metadata: ProfileContent,
  membership: SovraMembership | undefined,
): Record<string, unknown> {
  const { [SOVRA_METADATA_KEY]: _stored, ...others } = metadata;
  if (!membership) return others;
  const { since, badge = parseSovraMembership(metadata)?.badge, name, frame, effect } = membership;
  const written = {
    since,
    ...(badge === false && { badge }),
    ...(name && { name }),
    ...(frame && { frame }),
    ...(effect && { effect }),
  };
  return { ...metadata, [SOVRA_METADATA_KEY]: written };
}

/** Undefined if there is no membership. Its fields from other versions are kept. */
export function setSovraBadgeVisible(metadata: ProfileContent, isVisible: boolean): ProfileContent | undefined {
  const stored = metadata[SOVRA_METADATA_KEY];
  if (!isRecord(stored)) return undefined;
  const { badge: _badge, ...others } = stored;
  return { ...metadata, [SOVRA_METADATA_KEY]: isVisible ? others : { ...stored, badge: false } };
}
