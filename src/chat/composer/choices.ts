/** The author's choices for a message in addition to its text. */
export interface Choices {
  /** Roles that were selected from the list. */
  readonly roleIds: ReadonlySet<string>;
  /** References in the text that should remain plain links, without a preview. */
  readonly plainLinks: ReadonlySet<string>;
  /** Tags of a forwarded text: media, and custom emoji that the user may not have. */
  readonly carriedTags: readonly string[][];
}

export const NO_CHOICES: Choices = { roleIds: new Set(), plainLinks: new Set(), carriedTags: [] };
