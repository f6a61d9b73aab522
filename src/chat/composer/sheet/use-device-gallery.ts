import { keepPreviousData, useInfiniteQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { sleep } from '#src/core/clock.ts';
import {
  checkGalleryAccess,
  listGalleryMedia,
  requestGalleryAccess,
  type GalleryItem,
  type GalleryPage,
} from '#src/media/device/device-gallery.ts';

/** Photos and videos on this phone. Each change of access starts a new list. */
const deviceGalleryKey = (list: number) => ['device-gallery', list] as const;

/** The permission reported by the phone; "checking" before its first answer. */
type GalleryAccess = 'checking' | 'prompt' | 'denied' | 'full' | 'limited';

const PAGE_TIMEOUT_MS = 8_000;

const isReadable = (access: GalleryAccess): boolean => access === 'full' || access === 'limited';

/** The phone's latest photos and videos that the app may read. `onReload` is called when the list is read again. */
export function useDeviceGallery(onReload: () => void) {
  // `list` numbers the lists: each change of access starts a new one.
  const [{ access, list }, setAccess] = useState<{ access: GalleryAccess; list: number }>({
    access: 'checking',
    list: 0,
  });
  const learn = (answer: string) => {
    setAccess(({ list: last }) => ({ access: answer as GalleryAccess, list: last + 1 }));
    if (isReadable(answer as GalleryAccess)) onReload();
  };

  const check = useEffectEvent(async (isHere: () => boolean) => {
    const answer = await checkGalleryAccess().catch(() => (access === 'checking' ? 'denied' : access));
    // With limited access, the user may have selected other photos in the phone's settings.
    if (isHere() && (answer !== access || answer === 'limited')) learn(answer);
  });
  useEffect(() => {
    let isHere = true;
    const checkIfVisible = () => {
      if (document.visibilityState === 'visible') void check(() => isHere);
    };
    checkIfVisible();
    document.addEventListener('visibilitychange', checkIfVisible);
    return () => {
      isHere = false;
      document.removeEventListener('visibilitychange', checkIfVisible);
    };
  }, []);

  const pages = useInfiniteQuery({
    queryKey: deviceGalleryKey(list),
    queryFn: ({ pageParam }) => readPage(pageParam),
    initialPageParam: 0,
    getNextPageParam: ({ more }, all) => (more ? all.reduce((sum, { items }) => sum + items.length, 0) : undefined),
    enabled: isReadable(access),
    placeholderData: keepPreviousData,
    retry: false,
    gcTime: 0,
  });
  const found = new Map<string, GalleryItem>();
  for (const item of pages.data?.pages.flatMap(({ items }) => items) ?? []) {
    if (!found.has(item.id)) found.set(item.id, item);
  }
  return {
    access,
    items: [...found.values()],
    isLoading: pages.isFetching,
    hasFailed: pages.isError,
    retry: () => void pages.refetch(),
    /** Does nothing while a page is loading. */
    readOn: () => {
      if (pages.hasNextPage && !pages.isFetching) void pages.fetchNextPage();
    },
    request: () => void requestGalleryAccess().then(learn, () => {}), // The user can press the button again.
  };
}

/** A busy phone may never answer. */
async function readPage(offset: number): Promise<GalleryPage> {
  const end = new AbortController();
  const page = await Promise.race([listGalleryMedia(offset), sleep(PAGE_TIMEOUT_MS, end.signal)]);
  end.abort();
  if (!page) throw new Error('timed out');
  return page;
}
