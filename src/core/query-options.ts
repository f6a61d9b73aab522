/** For queries that read from this device: they work offline, and a retry would fail again. */
export const NO_RETRY_QUERY_OPTIONS = { networkMode: 'always', retry: 0 } as const;
