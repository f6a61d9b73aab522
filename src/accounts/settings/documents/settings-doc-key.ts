/** The newest version of a synced document with all its versions, or null. */
export const settingsDocQueryKey = (name: string, pubkey?: string) =>
  pubkey === undefined ? (['settings-doc', name] as const) : (['settings-doc', name, pubkey] as const);
