import { DisappearingTimerNotice } from '#src/chat/conversation/timer-notice.tsx';
import { communityTimerNoticeText } from './lifetime-texts.ts';

export interface CommunityTimerNoticeProps {
  readonly author: string;
  readonly seconds: number;
}

export const CommunityTimerNotice = (notice: CommunityTimerNoticeProps) => (
  <DisappearingTimerNotice {...notice} textOf={communityTimerNoticeText} />
);
