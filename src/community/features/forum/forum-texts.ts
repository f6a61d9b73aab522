import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Texts shared by several screens of the forum. */
export const FORUM_TEXTS = messageDescriptorMap({
  allPosts: { id: 'forumPostPage.allPosts', defaultMessage: 'All posts' },
  pinned: { id: 'forumPostPage.pinned', defaultMessage: 'Pinned' },
  commentCount: {
    id: 'forumPostPage.commentCount',
    defaultMessage: '{count, plural, one {# comment} other {# comments}}',
  },
});
