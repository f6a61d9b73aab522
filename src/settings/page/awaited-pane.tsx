import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';

/** Most panes are there before anybody could see a wait. */
export const AwaitedPane = () => (
  <div className="flex h-40 animate-[ostrel-fade_200ms_200ms_backwards]">
    <AwaitedPage />
  </div>
);
