import { useContext, useMemo } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { NicknamesContext } from '#src/shell/ui/people/people-context.ts';
import { metadataOf, useManyProfiles } from '../../../composer/complete/use-many-profiles.ts';
import { findMembers, sortByName } from './member-names.ts';
import type { MemberPlan, RoleSection } from './plan-member-sections.ts';
import { useKnownProfiles, useKnownServerProfiles } from './use-known-profiles.ts';

export interface MemberOrder extends MemberPlan {
  /** Everybody who belongs in the list and isn't muted, whether or not they match the search. */
  readonly known: readonly Pubkey[];
  /** The same people in the order of the list. */
  readonly sorted: readonly Pubkey[];
  readonly isSearching: boolean;
}

interface MemberSources {
  readonly admins: ReadonlyMap<Pubkey, string>;
  readonly members: readonly Pubkey[];
  readonly roleSections: readonly RoleSection[];
  readonly query: string;
  /** An order to keep: people who left are removed, and new ones are added at the end. */
  readonly kept: readonly Pubkey[] | undefined;
}

/**
 * Decides who is listed, and in which order. Each step is memoized, so that neither typing in the search nor names that
 * load while scrolling sort thousands of members again.
 */
export function useMemberOrder({ admins, kept, members, query, roleSections }: MemberSources): MemberOrder {
  const { locale } = useAppIntl();
  const nicknames = useContext(NicknamesContext);
  const { mutedPubkeys } = useContext(MuteListContext);
  const shown = useMemo(() => {
    const isShown = (pubkey: Pubkey) => !mutedPubkeys.has(pubkey);
    const sections = roleSections.map((section) => ({ ...section, members: section.members.filter(isShown) }));
    const everybody = new Set([...admins.keys(), ...members]);
    const known = [...everybody].filter(isShown);
    const others = sections.flatMap((section) => section.members.filter((pubkey) => !everybody.has(pubkey)));
    return { known, sections, people: others.length > 0 ? [...known, ...new Set(others)] : known };
  }, [admins, members, mutedPubkeys, roleSections]);
  const { known, people, sections } = shown;
  const met = useKnownProfiles();
  const serverProfiles = useKnownServerProfiles();
  // Most profiles of a large community haven't been loaded yet, but a search must find them too.
  const loaded = useManyProfiles(known, query !== '');
  const names = useMemo(() => {
    const profiles = loaded.size > 0 ? new Map([...metadataOf(loaded), ...met]) : met;
    return { nicknames, profiles, serverProfiles };
  }, [loaded, met, nicknames, serverProfiles]);
  const sortedBy = kept ? undefined : names;
  const sorted = useMemo(() => {
    if (!sortedBy) return keepOrder(kept ?? [], people);
    const byName = sortByName(people, sortedBy, locale);
    const leading = byName.filter((pubkey) => admins.has(pubkey));
    const isOwner = (pubkey: Pubkey) => admins.get(pubkey) === 'owner';
    return [
      ...leading.filter(isOwner),
      ...leading.filter((pubkey) => !isOwner(pubkey)),
      ...byName.filter((pubkey) => !admins.has(pubkey)),
    ];
  }, [admins, kept, locale, people, sortedBy]);
  const searchedBy = query ? names : undefined;
  const matches = useMemo(() => searchedBy && findMembers(known, query, searchedBy), [known, query, searchedBy]);
  const found = useMemo(() => (matches ? sorted.filter((pubkey) => matches.has(pubkey)) : sorted), [matches, sorted]);
  return { known, sorted, people: found, roleSections: sections, isSearching: matches !== undefined };
}

function keepOrder(kept: readonly Pubkey[], people: readonly Pubkey[]): readonly Pubkey[] {
  const present = new Set(people);
  return [...new Set([...kept.filter((pubkey) => present.has(pubkey)), ...people])];
}
