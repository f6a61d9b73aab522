import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';

/** Appears with a delay, because most panes load faster than that. */
export const AwaitedPane = () => (
  <div className="flex h-40 animate-[ostrel-fade_200ms_200ms_backwards]">
    <AwaitedPage />
  </div>
);
