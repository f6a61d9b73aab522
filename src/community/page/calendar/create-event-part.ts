import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

/** The calendar that one picks from is large, and few ever need it. */
export const CreateEventDialog = lazyPart(
  'elsewhere',
  async () => (await import('./create-event-dialog.tsx')).CreateEventDialog,
);
