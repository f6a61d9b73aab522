// Contexts through which the kit gets profiles and local names of people. Higher folders provide them; otherwise
// everyone is anonymous. Two of them hold hooks, which must not change between renders.
import { createContext, useContext, type ReactNode } from 'react';
import type { PlaceStaff } from '#src/core/profiles/distinct-name.ts';

/** The names in a profile, which its author controls. */
export interface ProfileNames {
  readonly name?: string | undefined;
  readonly display_name?: string | undefined;
}

export type EventTags = readonly (readonly string[])[];

export interface KnownProfile {
  readonly metadata?: ProfileNames | undefined;
  /** The tags of the profile's event, which define its custom emoji. */
  readonly tags?: EventTags | undefined;
  /** The profile may still be loading. */
  readonly pending: boolean;
}

type UseProfile = (pubkey: string | undefined) => KnownProfile;

const STRANGER: KnownProfile = { pending: false };

export const ProfileHookContext = createContext<UseProfile>(() => STRANGER);

export function useKnownProfile(pubkey: string | undefined): KnownProfile {
  'use no memo';
  const useProfile = useContext(ProfileHookContext);
  return useProfile(pubkey);
}

/** Nicknames in the current community, by public key. */
export const NicknamesContext = createContext<ReadonlyMap<string, string> | undefined>(undefined);

/** Who runs the current community. */
export const PlaceStaffContext = createContext<PlaceStaff | undefined>(undefined);

/** A person's profile for one server. */
export interface ServerProfile {
  readonly nickname?: string | undefined;
  readonly label?: string | undefined;
  readonly color?: string | undefined;
}

export interface ServerProfileScope {
  /** The server whose profiles apply. */
  readonly relay: string | undefined;
  readonly useServerProfile: (pubkey: string | undefined) => ServerProfile | undefined;
}

export const ServerProfileContext = createContext<ServerProfileScope>({
  relay: undefined,
  useServerProfile: () => undefined,
});

export const useServerProfileScope = (): string | undefined => useContext(ServerProfileContext).relay;

/** The person's local name, label and colour; `undefined` if there are none. */
export function usePlaceProfile(pubkey: string | undefined): ServerProfile | undefined {
  'use no memo';
  const nickname = useContext(NicknamesContext)?.get(pubkey ?? '');
  const { useServerProfile } = useContext(ServerProfileContext);
  const profile = useServerProfile(pubkey);
  return nickname ? { ...profile, nickname } : profile;
}

export interface EmojiTextProps {
  readonly text: string;
  readonly tags: EventTags;
  /** The person who chose the emoji. If that person's media is held back, the emoji are, too. */
  readonly pubkey?: string | undefined;
}

/** Renders a text with the custom emoji that its tags define. Without a provider, returns the plain text. */
export const EmojiTextContext = createContext<(props: EmojiTextProps) => ReactNode>(({ text }) => text);
