/** For what is read from this device: it works offline, and what failed once fails again. */
export const NO_RETRY_QUERY_OPTIONS = { networkMode: 'always', retry: 0 } as const;
