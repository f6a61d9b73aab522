/** Each rumor once. A later list's copy takes the place of an earlier one. */
export const mergeByRumorId = <Row extends { readonly rumorId: string }>(...lists: (readonly Row[])[]): Row[] => [
  ...new Map(lists.flat().map((row) => [row.rumorId, row])).values(),
];
