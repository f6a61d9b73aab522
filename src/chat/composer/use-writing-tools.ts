import { useEffect, useEffectEvent, useState } from 'react';
import { onFirstSign } from '#src/shell/gestures/first-sign.ts';
import { withStaleChunkReload } from '#src/shell/ui/stale-build.ts';

type WritingTools = Awaited<ReturnType<typeof importTools>>;

async function importTools() {
  const [{ WritingTools, WritingPreviews }, { EmojiPanel }] = await Promise.all([
    import('./writing-tools.tsx'),
    import('./emoji-panel.tsx'),
  ]);
  return { WritingTools, WritingPreviews, EmojiPanel };
}

let arrived: WritingTools | undefined;
const loadTools = withStaleChunkReload(async () => (arrived ??= await importTools()));

export interface WritingToolsOptions {
  /** An input method is at work. It would lose its word if the tools came now. */
  readonly isComposing: boolean;
  readonly onFailure: () => void;
}

/** What writing takes beside a plain text box. It comes at the first sign of a writer; then every box begins with it. */
export function useWritingTools({ isComposing, onFailure }: WritingToolsOptions) {
  const [tools, setTools] = useState(arrived);
  const [isWanted, setWanted] = useState(false);
  useEffect(() => (isWanted ? undefined : onFirstSign(() => setWanted(true))), [isWanted]);
  const isAwaited = isWanted && !isComposing && !tools;
  const fail = useEffectEvent(() => {
    setWanted(false);
    onFailure();
  });
  useEffect(() => {
    if (!isAwaited) return undefined;
    let isGone = false;
    loadTools().then(
      (found) => isGone || setTools(found),
      () => isGone || fail(),
    );
    return () => {
      isGone = true;
    };
  }, [isAwaited]);
  return { tools, isAwaited, wantTools: () => setWanted(true) };
}
