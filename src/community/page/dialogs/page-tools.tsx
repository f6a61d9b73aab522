import { MessageToolbox, type MessageToolboxProps } from '#src/community/features/choosing/message-toolbox.tsx';
import { MemberActions, type MemberActionsProps } from './member-actions.tsx';
import { ModerationQuestion } from './moderation-question.tsx';

interface PageToolsProps {
  readonly onRules: MemberActionsProps['onChange'];
  readonly onTools: MessageToolboxProps['onChange'];
}

/** What the menus of messages and members need from the page. */
export const PageTools = ({ onRules, onTools }: PageToolsProps) => (
  <>
    <MemberActions onChange={onRules} />
    <MessageToolbox onChange={onTools} />
    <ModerationQuestion />
  </>
);
