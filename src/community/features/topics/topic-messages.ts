import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Texts shared by several screens of topics. */
export const TOPIC_TEXTS = messageDescriptorMap({
  title: { id: 'topics.title', defaultMessage: 'Topics' },
  all: { id: 'topics.all', defaultMessage: 'All topics' },
  belongs: { id: 'topics.belongs', defaultMessage: 'Messages sent here belong to this topic.' },
  create: { id: 'topics.create', defaultMessage: 'New topic' },
  createSubtopic: { id: 'topics.createSubtopic', defaultMessage: 'New subtopic' },
  details: { id: 'topics.details', defaultMessage: 'Topic details and path' },
  edit: { id: 'topics.edit', defaultMessage: 'Edit topic' },
  follow: { id: 'topics.follow', defaultMessage: 'Follow topic' },
  unfollow: { id: 'topics.unfollow', defaultMessage: 'Unfollow topic' },
  search: { id: 'topics.search', defaultMessage: 'Search topics and paths…' },
  addTopics: { id: 'topics.addTopics', defaultMessage: 'Add topics' },
  moveTitle: { id: 'topics.moveTitle', defaultMessage: 'Move messages' },
  noResults: { id: 'topics.noResults', defaultMessage: 'No matching topics.' },
  moveFailed: { id: 'topics.moveFailed', defaultMessage: "Couldn't publish the move to a relay." },
});
