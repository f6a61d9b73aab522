// What the kit has to be told about people: their profiles, and what they are called where the reader is. Higher folders
// fill these contexts; without them everyone is a stranger. Two of them hold hooks, which must never change.
import { createContext, useContext, type ReactNode } from 'react';

/** What a profile says about names; everything in it comes from its author. */
export interface ProfileNames {
  readonly name?: string | undefined;
  readonly display_name?: string | undefined;
}

export type EventTags = readonly (readonly string[])[];

export interface KnownProfile {
  readonly metadata?: ProfileNames | undefined;
  /** Of the profile's event: they hold its custom emoji. */
  readonly tags?: EventTags | undefined;
  /** It may still arrive. */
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

/** Nicknames of the surrounding community, by public key. */
export const NicknamesContext = createContext<ReadonlyMap<string, string> | undefined>(undefined);

/** What a person has set for one server. */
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

/** The name, label and colour that the place gives a person; nothing where the profile says all. */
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
  /** Who has chosen the emoji. Where that person's media is held back, so are these. */
  readonly pubkey?: string | undefined;
}

/** Draws text with the custom emoji of the tags; plain until something can. */
export const EmojiTextContext = createContext<(props: EmojiTextProps) => ReactNode>(({ text }) => text);
