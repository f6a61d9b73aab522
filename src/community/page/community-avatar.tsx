'use no memo';

import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { ChannelAvatar } from '#src/chat/timeline/room/chat-header.tsx';
import { communityMark } from '#src/community/view/community-mark.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** The community's icon, or its placeholder until that has loaded. */
export function CommunityAvatar() {
  const { communityId, control, name } = useCommunityPage();
  const icon = control?.metadata?.icon;
  const picture = useDecryptedImage(isEncryptedImageRef(icon) ? icon : undefined);
  return <ChannelAvatar src={picture ?? communityMark(communityId)} name={name} />;
}
