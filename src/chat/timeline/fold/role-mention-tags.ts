// A role is mentioned by its name in the text and its id in a tag, so that neither a renamed role nor a mere name counts.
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

/** Tags for the roles that the text names, as far as the author picked them. */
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
