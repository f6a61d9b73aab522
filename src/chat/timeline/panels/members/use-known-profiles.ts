import { type QueryClient, type QueryKey, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { SERVER_PROFILES_KEY } from '#src/accounts/lists/server-profile/use-server-profile.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type AuthorProfile, AUTHORS_KEY, type ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { type ServerProfile, useServerProfileScope } from '#src/shell/ui/people/people-context.ts';

export type KnownProfiles = ReadonlyMap<Pubkey, ProfileMetadata>;
export type KnownServerProfiles = ReadonlyMap<Pubkey, ServerProfile>;

/** Something that the query cache has of each person, under a key that ends with the person's. */
interface Kept<Value extends object> {
  readonly name: string;
  readonly read: (data: unknown) => Value | null | undefined;
  /** What people are called by. */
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
/** Profiles come by the hundred. */
const TOGETHER_MS = 250;

/** The profiles in the query cache; another map whenever somebody is called something else. */
export const useKnownProfiles = (): KnownProfiles => useKept(PROFILES);

/** The same of what people have set for the server around. */
export const useKnownServerProfiles = (): KnownServerProfiles =>
  useKept(SERVER_PROFILES, useServerProfileScope() ?? '');

/** `place` is what stands before the person in the key. Each has a screen of its own. */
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

/** One by one by their keys, thousands would take many times as long. */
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
