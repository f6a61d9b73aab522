import type { CharacterCard } from '#src/media/cards/parse-character-card.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

const TITLES = messageDescriptorMap({
  description: { id: 'characterCard.description', defaultMessage: 'Description' },
  personality: { id: 'characterCard.personality', defaultMessage: 'Personality' },
  scenario: { id: 'characterCard.scenario', defaultMessage: 'Scenario' },
  firstMessage: { id: 'characterCard.firstMessage', defaultMessage: 'First message' },
  examples: { id: 'characterCard.examples', defaultMessage: 'Example messages' },
  systemPrompt: { id: 'characterCard.systemPrompt', defaultMessage: 'System prompt' },
  postHistory: { id: 'characterCard.postHistory', defaultMessage: 'Post-history instructions' },
  creatorNotes: { id: 'characterCard.creatorNotes', defaultMessage: 'Creator notes' },
});
const COPY_LABELS = messageDescriptorMap({
  description: { id: 'characterCard.copyDescription', defaultMessage: 'Copy description' },
  personality: { id: 'characterCard.copyPersonality', defaultMessage: 'Copy personality' },
  scenario: { id: 'characterCard.copyScenario', defaultMessage: 'Copy scenario' },
  firstMessage: { id: 'characterCard.copyFirstMessage', defaultMessage: 'Copy first message' },
  examples: { id: 'characterCard.copyExamples', defaultMessage: 'Copy example messages' },
  systemPrompt: { id: 'characterCard.copySystemPrompt', defaultMessage: 'Copy system prompt' },
  postHistory: { id: 'characterCard.copyPostHistory', defaultMessage: 'Copy post-history instructions' },
  creatorNotes: { id: 'characterCard.copyCreatorNotes', defaultMessage: 'Copy creator notes' },
});

export interface CardSection {
  readonly title: MessageDescriptor;
  readonly copy: MessageDescriptor;
  readonly textOf: (card: CharacterCard) => string | undefined;
}

const section = (name: keyof typeof TITLES, textOf: CardSection['textOf']): CardSection => ({
  title: TITLES[name],
  copy: COPY_LABELS[name],
  textOf,
});

/** Shown before the alternative greetings, which follow the first message. */
export const OPENING_SECTIONS: readonly CardSection[] = [
  section('description', (card) => card.description),
  section('personality', (card) => card.personality),
  section('scenario', (card) => card.scenario),
  section('firstMessage', (card) => card.first_mes),
];

export const FURTHER_SECTIONS: readonly CardSection[] = [
  section('examples', (card) => card.mes_example),
  section('systemPrompt', (card) => card.system_prompt),
  section('postHistory', (card) => card.post_history_instructions),
  section('creatorNotes', (card) => card.creator_notes),
];
