'use no memo';

// Media is tried at one address after the other until it loads.
import { useState } from 'react';
import { mediaSourcesFor } from './media-policy.ts';
import { mediaUrlCandidates, promisedHash } from './media-urls.ts';
import { useBlossomServers, useMediaProxyPolicy } from './use-media-policy.ts';

export interface SourceWalk {
  /** The address to show now; after a failure it stays the last one. */
  readonly src: string | undefined;
  /** The hash that the bytes at this address must have before anybody sees them. */
  readonly hash: string | undefined;
  /** Every address has been tried in vain. */
  readonly failed: boolean;
  /** Counts the resets, for a `key` that makes an element load again. */
  readonly attempt: number;
  /** The present address doesn't load. */
  readonly advance: () => void;
  /** Begins again with the first. */
  readonly reset: () => void;
}

const useMediaUrlCandidates = (url: string | undefined, fallbacks?: readonly string[]): string[] =>
  mediaUrlCandidates(url, fallbacks, useBlossomServers());

/** The candidates as the media settings load them; `bypass` leaves the proxies out. */
export function useMediaSources(
  url: string | undefined,
  fallbacks?: readonly string[],
  { bypass = false }: { readonly bypass?: boolean } = {},
): { readonly sources: readonly string[] } {
  const candidates = useMediaUrlCandidates(url, fallbacks);
  const policy = useMediaProxyPolicy();
  return bypass ? { sources: candidates } : mediaSourcesFor(candidates, policy);
}

/** `isSigned`: whether the reader's signature goes along. Until that was known, the server has refused. */
export function useSourceFallback(sources: readonly string[], isSigned = false): SourceWalk {
  const servers = useBlossomServers();
  const [first] = sources;
  const [stored, setWalk] = useState({ first, isSigned, errors: 0, attempt: 0 });
  // Another first address is another piece of media, whose walk begins anew.
  const isSame = stored.first === first && stored.isSigned === isSigned;
  const walk = isSame ? stored : { ...stored, first, isSigned, errors: 0 };
  const src = sources[Math.min(walk.errors, sources.length - 1)];
  return {
    src,
    hash: src && promisedHash(src, servers),
    failed: sources.length > 0 && walk.errors >= sources.length,
    attempt: walk.attempt,
    advance: () => setWalk({ ...walk, errors: Math.min(walk.errors + 1, sources.length) }),
    reset: () => setWalk({ ...walk, errors: 0, attempt: walk.attempt + 1 }),
  };
}
