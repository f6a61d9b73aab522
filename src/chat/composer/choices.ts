/** What the writer has decided for a message beside its text. */
export interface Choices {
  /** Roles that were picked from the list. */
  readonly roleIds: ReadonlySet<string>;
  /** References, as they stand in the text, that are only to be links. */
  readonly plainLinks: ReadonlySet<string>;
  /** What came along with a forwarded text: custom emoji that the writer may not have, and media. */
  readonly carriedTags: readonly string[][];
}

export const NO_CHOICES: Choices = { roleIds: new Set(), plainLinks: new Set(), carriedTags: [] };
