// Kinds of issues, patches and builds of git repositories (NIP-34). They only matter to followers of the repository.

export const GIT_REPOSITORY_KIND = 30617;
export const GIT_PATCH_KIND = 1618;
export const GIT_ISSUE_KIND = 1621;
export const GIT_ROOT_KINDS = [GIT_PATCH_KIND, GIT_ISSUE_KIND] as const;
export const GIT_COMMENT_KIND = 1111;
/** Open, resolved or merged, closed, draft. */
export const GIT_STATUS_KINDS = [1630, 1631, 1632, 1633] as const;
export type GitStatusKind = (typeof GIT_STATUS_KINDS)[number];
export const GIT_CI_KINDS = [9841, 9842, 39842] as const;

export const GIT_KINDS: ReadonlySet<number> = new Set([
  ...GIT_ROOT_KINDS,
  GIT_COMMENT_KIND,
  ...GIT_STATUS_KINDS,
  ...GIT_CI_KINDS,
]);
