import { type QueryClient, type QueryKey, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { SERVER_PROFILES_KEY } from '#src/accounts/lists/server-profile/use-server-profile.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type AuthorProfile, AUTHORS_KEY, type ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { type ServerProfile, useServerProfileScope } from '#src/shell/ui/people/people-context.ts';

export type KnownProfiles = ReadonlyMap<Pubkey, ProfileMetadata>;
export type KnownServerProfiles = ReadonlyMap<Pubkey, ServerProfile>;

/** A kind of entry in the query cache whose key ends with a person's public key. */
interface Kept<Value extends object> {
  readonly name: string;
  readonly read: (data: unknown) => Value | null | undefined;
  /** The fields that affect a person's name. */
  readonly names: readonly (keyof Value)[];
}

const PROFILES: Kept<ProfileMetadata> = {
  name: AUTHORS_KEY[0],
  read: (data) => (data as AuthorProfile | undefined)?.metadata,
  names: ['display_name', 'name', 'nip05'],
};
const SERVER_PROFILES: Kept<ServerProfile> = {
  name: SERVER_PROFILES_KEY,
  read: (data) => data as ServerProfile | null | undefined,
  names: ['label', 'nickname'],
};
/** Profiles arrive by the hundred, so updates are batched. */
const TOGETHER_MS = 250;

/** The profiles in the query cache. Returns a new map only when a name changes. */
export const useKnownProfiles = (): KnownProfiles => useKept(PROFILES);

/** The same for the profiles that people have set for the current server. */
export const useKnownServerProfiles = (): KnownServerProfiles =>
  useKept(SERVER_PROFILES, useServerProfileScope() ?? '');

/** `place` is the part of the key before the public key. Server profiles exist per place. */
function useKept<Value extends object>(kept: Kept<Value>, place?: string): ReadonlyMap<Pubkey, Value> {
  const queryClient = useQueryClient();
  const [values, setValues] = useState(() => valuesIn(queryClient, kept, place));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = queryClient.getQueryCache().subscribe(({ query, type }) => {
      if (type !== 'updated' || !isOf(query.queryKey, kept.name, place) || timer) return;
      timer = setTimeout(() => {
        timer = undefined;
        const next = valuesIn(queryClient, kept, place);
        setValues((known) => (hasSameNames(known, next, kept.names) ? known : next));
      }, TOGETHER_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [kept, place, queryClient]);
  return values;
}

const isOf = (key: QueryKey, name: string, place: string | undefined): boolean =>
  key[0] === name && (place === undefined || key[1] === place);

/** Iterates over the cache: thousands of separate lookups by key would take many times as long. */
function valuesIn<Value extends object>(queryClient: QueryClient, { name, read }: Kept<Value>, place?: string) {
  const values = new Map<Pubkey, Value>();
  for (const { queryKey, state } of queryClient.getQueryCache().getAll()) {
    const value = isOf(queryKey, name, place) ? read(state.data) : undefined;
    if (value) values.set(queryKey.at(-1) as Pubkey, value);
  }
  return values;
}

const hasSameNames = <Value extends object>(
  known: ReadonlyMap<Pubkey, Value>,
  next: ReadonlyMap<Pubkey, Value>,
  names: readonly (keyof Value)[],
): boolean =>
  known.size === next.size &&
  [...next].every(([pubkey, value]) => {
    const old = known.get(pubkey);
    return old !== undefined && names.every((name) => old[name] === value[name]);
  });
