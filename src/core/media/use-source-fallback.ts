'use no memo';

// Tries one URL of a piece of media after the other until one loads.
import { useState } from 'react';
import { mediaSourcesFor } from './media-policy.ts';
import { mediaUrlCandidates, promisedHash } from './media-urls.ts';
import { useBlossomServers, useMediaProxyPolicy } from './use-media-policy.ts';

export interface SourceWalk {
  /** The URL to show now. After all have failed it stays the last one. */
  readonly src: string | undefined;
  /** The SHA-256 that the bytes at this URL must have before they are shown. */
  readonly hash: string | undefined;
  /** Every URL has failed. */
  readonly failed: boolean;
  /** Counts the resets. Used as a `key`, it makes an element load again. */
  readonly attempt: number;
  /** Call it when the current URL doesn't load. */
  readonly advance: () => void;
  /** Starts again with the first URL. */
  readonly reset: () => void;
}

const useMediaUrlCandidates = (url: string | undefined, fallbacks?: readonly string[]): string[] =>
  mediaUrlCandidates(url, fallbacks, useBlossomServers());

/** The URLs to try according to the media settings; `bypass` skips the proxies. */
export function useMediaSources(
  url: string | undefined,
  fallbacks?: readonly string[],
  { bypass = false }: { readonly bypass?: boolean } = {},
): { readonly sources: readonly string[] } {
  const candidates = useMediaUrlCandidates(url, fallbacks);
  const policy = useMediaProxyPolicy();
  return bypass ? { sources: candidates } : mediaSourcesFor(candidates, policy);
}

/**
 * `isSigned`: whether requests carry the reader's signature. When that changes, all URLs are tried again, since the
 * servers have refused unsigned requests.
 */
export function useSourceFallback(sources: readonly string[], isSigned = false): SourceWalk {
  const servers = useBlossomServers();
  const [first] = sources;
  const [stored, setWalk] = useState({ first, isSigned, errors: 0, attempt: 0 });
  // Another first URL means another piece of media, so start again.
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
