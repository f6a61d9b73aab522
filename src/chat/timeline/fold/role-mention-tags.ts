// A message mentions a role by its name in the text and its id in a tag. So renaming a role doesn't break the mention,
// and a name alone doesn't count.
import { isHex64 } from '#src/core/contracts/ids.ts';

const MAX_ROLE_MENTIONS = 16;

export interface NamedRole {
  readonly id: string;
  readonly name: string;
}

export function roleMentionIds(tags: readonly (readonly string[])[]): string[] {
  const ids = tags.flatMap(([name, id]) => (name === 'role' && isHex64(id) ? [id] : []));
  return [...new Set(ids)].slice(0, MAX_ROLE_MENTIONS);
}

/** Tags for those of the author's picked roles that the text names. */
export function buildRoleMentionTags(
  content: string,
  roles: readonly NamedRole[],
  allowedIds: ReadonlySet<string>,
): string[][] {
  return roles
    .filter(({ id, name }) => allowedIds.has(id) && content.includes(`@${name}`))
    .slice(0, MAX_ROLE_MENTIONS)
    .map(({ id }) => ['role', id]);
}
