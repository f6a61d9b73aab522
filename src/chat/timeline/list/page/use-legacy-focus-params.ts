'use no memo';

import { useEffect } from 'react';
import { buildRoutePath, type AppRoute } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';

/** Older links name the thread and the message in the query string. Redirects them to the current address. */
export function useLegacyFocusParams(route: AppRoute | undefined): void {
  const { search, hash } = useLocation();
  const navigate = useNavigate();
  const path = route && presentPath(route, search, hash);
  useEffect(() => {
    if (path) void navigate(path, { replace: true });
  }, [path, navigate]);
}

/** `undefined` if the query names neither. */
export function presentPath(route: AppRoute, search: string, hash: string): string | undefined {
  const query = new URLSearchParams(search);
  const threadRoot = query.get('thread') ?? undefined;
  const messageId = query.get('m') ?? undefined;
  if (threadRoot === undefined && messageId === undefined) return undefined;
  query.delete('thread');
  query.delete('m');
  const rest = query.size > 0 ? `?${query}` : '';
  return (
    buildRoutePath(route.kind === 'dm' ? { ...route, messageId } : { ...route, threadRoot, messageId }) + rest + hash
  );
}
