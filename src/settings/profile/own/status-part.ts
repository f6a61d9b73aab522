import { lazyPart } from '#src/shell/ui/lazy-part.tsx';

export const StatusDialog = lazyPart('elsewhere', async () => (await import('./status-dialog.tsx')).StatusDialog);
