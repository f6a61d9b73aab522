import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

export const StatusDialog = lazyPart('elsewhere', async () => (await import('./status-dialog.tsx')).StatusDialog);
