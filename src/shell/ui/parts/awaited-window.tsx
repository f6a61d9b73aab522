import { AwaitedPage } from './awaited-page.tsx';

/** Shows that the press has been heard, until what covers the whole window is there. */
export const AwaitedWindow = () => (
  <div className="fixed inset-0 z-255 grid animate-enter place-items-center bg-background">
    <AwaitedPage />
  </div>
);
