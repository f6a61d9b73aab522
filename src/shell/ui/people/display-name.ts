'use no memo';

import { useContext, useSyncExternalStore } from 'react';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { anonymousId, distinctName, subscribeNamesakes } from '#src/core/profiles/distinct-name.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { NicknamesContext, usePlaceProfile, type ProfileNames } from './people-context.ts';

/** Stands for a person whose profile has no name. `isAnonymousName` recognises it. */
const ANONYMOUS = { id: 'notification.anonymous', defaultMessage: 'Anonymous' };
const UNAVAILABLE = { id: 'bannedUser.name', defaultMessage: 'Unavailable account' };

export const isAnonymousName = (name: string): boolean => name === translate(ANONYMOUS);

/** For labels, which say in words whom `UserName` shows. */
export const spokenName = (name: string, pubkey: string): string =>
  isAnonymousName(name) ? `${name} ${anonymousId(pubkey)}` : name;

/**
 * What a person is called by the profile alone. Inside a page ask `useDisplayName`, which knows nicknames, or
 * `useProfileDisplayName`.
 */
export function profileDisplayName(metadata: ProfileNames | undefined, pubkey: string | undefined): string {
  if (pubkey && isUserBlocked(pubkey)) return translate(UNAVAILABLE);
  const name = ownName(metadata);
  if (!name) return translate(ANONYMOUS);
  return pubkey ? distinctName(pubkey, name) : name;
}

interface NamedPerson {
  readonly pubkey: string | undefined;
  readonly metadata: ProfileNames | undefined;
}

/** The same for people on a page, which renders again when one of them has to be told from somebody else. */
export function useProfileDisplayNames(people: readonly NamedPerson[]): string[] {
  // A text, since snapshots are compared by identity; no name has line breaks.
  const read = () => people.map(({ metadata, pubkey }) => profileDisplayName(metadata, pubkey)).join('\n');
  return useSyncExternalStore(subscribeNamesakes, read, read).split('\n');
}

export const useProfileDisplayName = (metadata: ProfileNames | undefined, pubkey: string | undefined): string =>
  useProfileDisplayNames([{ metadata, pubkey }]).join();

const ownName = (metadata: ProfileNames | undefined): string =>
  visibleName(metadata?.name ?? '') || visibleName(metadata?.display_name ?? '');

export interface AuthorDisplay {
  readonly displayName: string;
  /** A colour and a short label that go with the nickname. */
  readonly color?: string | undefined;
  readonly label?: string | undefined;
}

/** What a person is called here, and how. */
export function useAuthorDisplay(pubkey: string | undefined, metadata: ProfileNames | undefined): AuthorDisplay {
  const { formatMessage } = useAppIntl();
  const isBlocked = useUserBlockedPredicate();
  const place = usePlaceProfile(pubkey);
  const name = useDistinctName(pubkey, place?.nickname || ownName(metadata));
  if (pubkey && isBlocked(pubkey)) return { displayName: formatMessage(UNAVAILABLE) };
  const displayName = name || formatMessage(ANONYMOUS);
  return { displayName, color: place?.color, label: place?.label };
}

/** The name as it can't be taken for that of somebody else. */
function useDistinctName(pubkey: string | undefined, name: string): string {
  const nicknames = useContext(NicknamesContext);
  return useSyncExternalStore(
    subscribeNamesakes,
    () => (pubkey && name ? distinctName(pubkey, name, nicknames) : name),
    () => name,
  );
}

export const useDisplayName = (pubkey: string | undefined, metadata: ProfileNames | undefined): string =>
  useAuthorDisplay(pubkey, metadata).displayName;
