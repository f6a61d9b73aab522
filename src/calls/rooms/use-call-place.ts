import { useEffect } from 'react';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { useCall } from '../context.ts';
import type { CallSummary } from '../types.ts';

/** Registers the call's page and the content of its phone notification. Returns a function that opens the page. */
export function useCallPlace(path: string, { icon, subtitle, title }: CallSummary): () => void {
  const navigate = useNavigate();
  const { registerCallSummary, registerFocusActiveCall } = useCall();
  useEffect(() => {
    registerFocusActiveCall(() => void navigate(path));
    return () => registerFocusActiveCall(undefined);
  }, [navigate, path, registerFocusActiveCall]);
  useEffect(
    () => registerCallSummary({ title, ...(subtitle && { subtitle }), ...(icon && { icon }) }),
    [icon, registerCallSummary, subtitle, title],
  );
  useEffect(() => () => registerCallSummary(undefined), [registerCallSummary]);
  return () => void navigate(path);
}
