type ProofOfWork = typeof import('./proof-of-work.ts');

let work: ProofOfWork | undefined;

/**
 * Loaded by the first signature, and kept: an import that has to be looked up lets the page draw before it answers, and
 * each message would leave that much later.
 */
export const loadProofOfWork = async (): Promise<ProofOfWork> => (work ??= await import('./proof-of-work.ts'));
