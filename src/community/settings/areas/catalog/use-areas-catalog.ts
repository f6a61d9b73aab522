import { useQuery } from '@tanstack/react-query';
import { useBlossomServers, useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import type { CommunityMetadata } from '#src/community/protocol/types.ts';
import { type AreasSource, loadAreasCatalog, readAreasSource } from './areas-source.ts';
import { EMPTY_AREAS_CATALOG } from './parse-catalog.ts';
import type { AreasCatalog } from './types.ts';

export const areasCatalogKey = (source: AreasSource) =>
  ['areas', ...(source.kind === 'file' ? [source.file.hash, source.file.url] : ['', ''])] as const;

/** What a file with the community's areas is read with. */
export function useAreasLoader(): (source: AreasSource) => Promise<AreasCatalog> {
  const servers = useBlossomServers();
  const policy = useMediaPolicy();
  return (source) => loadAreasCatalog(source, { servers, policy });
}

export interface KnownAreas {
  /** Empty as long as it isn't known. */
  readonly catalog: AreasCatalog;
  readonly isLoaded: boolean;
  /** There is one, and it can't be read. */
  readonly hasFailed: boolean;
}

const sources = new WeakMap<CommunityMetadata, AreasSource>();

/** The areas that people can belong to. */
export function useAreasCatalog(metadata: CommunityMetadata | undefined): KnownAreas {
  const source = metadata ? sourceOf(metadata) : undefined;
  const load = useAreasLoader();
  const isFile = source?.kind === 'file';
  const { data, isError } = useQuery({
    queryKey: areasCatalogKey(source ?? { kind: 'none' }),
    queryFn: () => load(source ?? { kind: 'none' }),
    enabled: isFile,
    retry: 2,
    // This device may have kept the file.
    networkMode: 'always',
    // A file never changes.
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

/** The same while the metadata stays, so that nobody draws again for another copy. */
function sourceOf(metadata: CommunityMetadata): AreasSource {
  const source = sources.get(metadata) ?? readAreasSource(metadata);
  sources.set(metadata, source);
  return source;
}
