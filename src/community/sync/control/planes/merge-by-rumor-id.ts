/** Removes duplicate rumors. Copies in later lists replace earlier ones. */
export const mergeByRumorId = <Row extends { readonly rumorId: string }>(...lists: (readonly Row[])[]): Row[] => [
  ...new Map(lists.flat().map((row) => [row.rumorId, row])).values(),
];
