import type { Pubkey } from '#src/core/contracts/ids.ts';

/** Members who aren't in the map are offline. */
export type MemberPresence = ReadonlyMap<Pubkey, 'online' | 'away'>;

/** A role whose members are listed separately. */
export interface RoleSection {
  readonly id: string;
  readonly name: string;
  /** 0xrrggbb; 0 means no colour. */
  readonly color: number;
  readonly members: readonly Pubkey[];
}

export interface MemberSection {
  readonly id: string;
  readonly name: string;
  readonly color?: number;
  readonly members: readonly Pubkey[];
}

export interface MemberPlan {
  /** In the order of the list. */
  readonly people: readonly Pubkey[];
  readonly roleSections: readonly RoleSection[];
}

interface SectionNames {
  readonly first: string;
  readonly rest: string;
}

/** Sections for online members by role, other online members, and offline ones. Each member is listed once. */
export function sectionsByPresence(
  { people, roleSections }: MemberPlan,
  presence: MemberPresence,
  { first: online, rest: offline }: SectionNames,
): MemberSection[] {
  // There can be thousands of members, of whom few are online.
  const here: Pubkey[] = [];
  const away: Pubkey[] = [];
  for (const member of people) (presence.has(member) ? here : away).push(member);
  const unlisted = new Set(here);
  const ofRoles = roleSections.map(({ color, id, members, name }): MemberSection => {
    const present = new Set(members.filter((member) => unlisted.delete(member)));
    return { id, name, color, members: here.filter((member) => present.has(member)) };
  });
  const others = here.filter((member) => unlisted.has(member));
  return [
    ...ofRoles,
    { id: 'online', name: online, members: others },
    { id: 'offline', name: offline, members: away },
  ].filter(({ members }) => members.length > 0);
}

/** Sections without presence: staff, members with custom roles, and all others. */
export function sectionsByRole(
  { people, roleSections }: MemberPlan,
  admins: ReadonlySet<Pubkey>,
  { first: leading, rest: members }: SectionNames,
): MemberSection[] {
  const inRoles = new Set(roleSections.flatMap((section) => section.members));
  const others = people.filter((member) => !inRoles.has(member));
  return [
    { id: 'admins', name: leading, members: others.filter((member) => admins.has(member)) },
    ...roleSections.map(({ members: own, ...section }) => {
      const held = new Set(own);
      return { ...section, members: people.filter((member) => held.has(member)) };
    }),
    { id: 'members', name: members, members: others.filter((member) => !admins.has(member)) },
  ].filter((section) => section.members.length > 0 || section.id === 'members');
}
