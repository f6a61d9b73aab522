/** The newest edition of a synced document together with all others, or null. */
export const settingsDocQueryKey = (name: string, pubkey?: string) =>
  pubkey === undefined ? (['settings-doc', name] as const) : (['settings-doc', name, pubkey] as const);
