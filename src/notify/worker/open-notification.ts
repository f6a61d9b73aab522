import { isInAppPath } from '#src/core/native/in-app-path.ts';
import { askPage } from './ask-page.ts';
import type { OpenPage } from './types.ts';

const ANSWER_PATIENCE_MS = 1_000;

/** A window that can be brought to the front. */
export interface FocusablePage extends OpenPage {
  focus(): Promise<unknown>;
}

interface Windows {
  readonly openPages: () => Promise<readonly FocusablePage[]>;
  readonly openWindow: (path: string) => Promise<unknown>;
}

/** Opens the target of a clicked notification, in an open page if one answers. */
export async function openNotification(
  notification: Pick<Notification, 'close' | 'data'>,
  { openPages, openWindow }: Windows,
): Promise<void> {
  notification.close();
  const url = (notification.data as { readonly url?: unknown } | null)?.url;
  const path = isInAppPath(url) ? url : '/';
  const pages = await openPages();
  const page = pages.find(({ visibilityState }) => visibilityState === 'visible') ?? pages[0];
  if (page) {
    await page.focus().catch(() => {}); // Without permission to focus, it still navigates.
    if (await askPage(page, { type: 'sarvik-open-route', path }, ANSWER_PATIENCE_MS)) return;
  }
  await openWindow(path);
}
