'use no memo';

import { useContext, useSyncExternalStore } from 'react';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { anonymousId, distinctName, type PlaceStaff, subscribeNamesakes } from '#src/core/profiles/distinct-name.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { NicknamesContext, PlaceStaffContext, usePlaceProfile, type ProfileNames } from './people-context.ts';

/** The name shown for people whose profile has none. `isAnonymousName` recognises it. */
const ANONYMOUS = { id: 'notification.anonymous', defaultMessage: 'Anonymous' };
const UNAVAILABLE = { id: 'bannedUser.name', defaultMessage: 'Unavailable account' };

export const isAnonymousName = (name: string): boolean => name === translate(ANONYMOUS);

/** For accessible labels, in which `UserName` can't be used. */
export const spokenName = (name: string, pubkey: string): string =>
  isAnonymousName(name) ? `${name} ${anonymousId(pubkey)}` : name;

/**
 * The name according to the profile alone. In components use `useDisplayName`, which includes nicknames, or
 * `useProfileDisplayName`.
 */
export function profileDisplayName(
  metadata: ProfileNames | undefined,
  pubkey: string | undefined,
  staff?: PlaceStaff,
): string {
  if (pubkey && isUserBlocked(pubkey)) return translate(UNAVAILABLE);
  const name = ownName(metadata);
  if (!name) return translate(ANONYMOUS);
  return pubkey ? distinctName(pubkey, name, undefined, staff) : name;
}

interface NamedPerson {
  readonly pubkey: string | undefined;
  readonly metadata: ProfileNames | undefined;
}

/** The same for people on a page. Renders again when a name has to be distinguished from that of another person. */
export function useProfileDisplayNames(people: readonly NamedPerson[]): string[] {
  const staff = useContext(PlaceStaffContext);
  // Returns a string because snapshots are compared by identity. Names don't contain line breaks.
  const read = () => people.map(({ metadata, pubkey }) => profileDisplayName(metadata, pubkey, staff)).join('\n');
  return useSyncExternalStore(subscribeNamesakes, read, read).split('\n');
}

export const useProfileDisplayName = (metadata: ProfileNames | undefined, pubkey: string | undefined): string =>
  useProfileDisplayNames([{ metadata, pubkey }]).join();

const ownName = (metadata: ProfileNames | undefined): string =>
  visibleName(metadata?.name ?? '') || visibleName(metadata?.display_name ?? '');

export interface AuthorDisplay {
  readonly displayName: string;
  /** A colour and short label that belong to the nickname. */
  readonly color?: string | undefined;
  readonly label?: string | undefined;
}

/** The name of a person in the current place, with its colour and label. */
export function useAuthorDisplay(pubkey: string | undefined, metadata: ProfileNames | undefined): AuthorDisplay {
  const { formatMessage } = useAppIntl();
  const isBlocked = useUserBlockedPredicate();
  const place = usePlaceProfile(pubkey);
  const name = useDistinctName(pubkey, place?.nickname || ownName(metadata));
  if (pubkey && isBlocked(pubkey)) return { displayName: formatMessage(UNAVAILABLE) };
  const displayName = name || formatMessage(ANONYMOUS);
  return { displayName, color: place?.color, label: place?.label };
}

/** Adds a suffix if another person has the same name. */
function useDistinctName(pubkey: string | undefined, name: string): string {
  const nicknames = useContext(NicknamesContext);
  const staff = useContext(PlaceStaffContext);
  return useSyncExternalStore(
    subscribeNamesakes,
    () => (pubkey && name ? distinctName(pubkey, name, nicknames, staff) : name),
    () => name,
  );
}

export const useDisplayName = (pubkey: string | undefined, metadata: ProfileNames | undefined): string =>
  useAuthorDisplay(pubkey, metadata).displayName;
