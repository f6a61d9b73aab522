export { tagNumber, type Tags, tagValue, tagValues } from '#src/core/nostr/tags.ts';
