import { useQuery } from '@tanstack/react-query';
import { useBlossomServers, useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import type { CommunityMetadata } from '#src/community/protocol/types.ts';
import { type AreasSource, loadAreasCatalog, readAreasSource } from './areas-source.ts';
import { EMPTY_AREAS_CATALOG } from './parse-catalog.ts';
import type { AreasCatalog } from './types.ts';

export const areasCatalogKey = (source: AreasSource) =>
  ['areas', ...(source.kind === 'file' ? [source.file.hash, source.file.url] : ['', ''])] as const;

/** Returns a function that loads a community's areas. */
export function useAreasLoader(): (source: AreasSource) => Promise<AreasCatalog> {
  const servers = useBlossomServers();
  const policy = useMediaPolicy();
  return (source) => loadAreasCatalog(source, { servers, policy });
}

export interface KnownAreas {
  /** Empty until loaded. */
  readonly catalog: AreasCatalog;
  readonly isLoaded: boolean;
  /** Whether a catalog exists but can't be loaded. */
  readonly hasFailed: boolean;
}

const sources = new WeakMap<CommunityMetadata, AreasSource>();

/** The areas that members can choose from. */
export function useAreasCatalog(metadata: CommunityMetadata | undefined): KnownAreas {
  const source = metadata ? sourceOf(metadata) : undefined;
  const load = useAreasLoader();
  const isFile = source?.kind === 'file';
  const { data, isError } = useQuery({
    queryKey: areasCatalogKey(source ?? { kind: 'none' }),
    queryFn: () => load(source ?? { kind: 'none' }),
    enabled: isFile,
    retry: 2,
    // The file may be cached on this device.
    networkMode: 'always',
    // Files are immutable.
    staleTime: Infinity,
    gcTime: Infinity,
    structuralSharing: false,
  });
  if (isFile) {
    const hasFailed = isError && data === undefined;
    return { catalog: data ?? EMPTY_AREAS_CATALOG, isLoaded: data !== undefined || hasFailed, hasFailed };
  }
  const catalog = source?.kind === 'inline' ? source.catalog : EMPTY_AREAS_CATALOG;
  return { catalog, isLoaded: source !== undefined, hasFailed: false };
}

/** Cached by metadata object, to avoid unnecessary renders. */
function sourceOf(metadata: CommunityMetadata): AreasSource {
  const source = sources.get(metadata) ?? readAreasSource(metadata);
  sources.set(metadata, source);
  return source;
}
