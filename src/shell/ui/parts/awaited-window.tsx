import { AwaitedPage } from './awaited-page.tsx';

/** Gives immediate feedback while an overlay for the whole window is loading. */
export const AwaitedWindow = () => (
  <div className="fixed inset-0 z-255 grid animate-enter place-items-center bg-background">
    <AwaitedPage />
  </div>
);
