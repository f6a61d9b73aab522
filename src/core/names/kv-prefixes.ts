// Prefixes of the device database's key-value store, one builder a purpose.

export const foldedKey = (name: string) => `folded:${name}`;
