import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

/** Loaded when opened: the date picker is large and rarely used. */
export const CreateEventDialog = lazyPart(
  'elsewhere',
  async () => (await import('./create-event-dialog.tsx')).CreateEventDialog,
);
