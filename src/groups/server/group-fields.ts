import type { GroupMetadataPatch } from '../model/group-metadata-tags.ts';
import type { RelayGroup } from '../types.ts';

/** The fields in the settings of a channel. */
export type GroupFields = Required<Pick<RelayGroup, 'name' | 'isPrivate' | 'isClosed'>> & {
  readonly about: string;
  readonly banner: string;
};

/** The fields that differ from the group's current state. An empty name is replaced by the group's id. */
export function changedFields(group: RelayGroup, edits: Partial<GroupFields>): GroupMetadataPatch {
  const present: GroupFields = { ...group, about: group.about ?? '', banner: group.banner ?? '' };
  const wanted: GroupFields = { ...present, ...edits };
  const typed = {
    ...wanted,
    name: wanted.name.trim() || group.id,
    about: wanted.about.trim(),
    banner: wanted.banner.trim(),
  };
  const touched = (Object.keys(edits) as (keyof GroupFields)[]).filter((field) => typed[field] !== present[field]);
  return Object.fromEntries(touched.map((field) => [field, typed[field]]));
}
