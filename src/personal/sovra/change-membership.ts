import { isRecord } from '#src/core/shapes.ts';
import { parseSovraMembership, SOVRA_METADATA_KEY, type ProfileContent, type SovraMembership } from './membership.ts';

/** The profile with this membership, or without any. A badge that was hidden stays so. */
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

/** Nothing where there is no membership. What other versions have written into it stays. */
export function setSovraBadgeVisible(metadata: ProfileContent, isVisible: boolean): ProfileContent | undefined {
  const stored = metadata[SOVRA_METADATA_KEY];
  if (!isRecord(stored)) return undefined;
  const { badge: _badge, ...others } = stored;
  return { ...metadata, [SOVRA_METADATA_KEY]: isVisible ? others : { ...stored, badge: false } };
}
