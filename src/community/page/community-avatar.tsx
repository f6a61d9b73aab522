import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { ChannelAvatar } from '#src/chat/timeline/room/chat-header.tsx';
import { communityMark } from '#src/community/view/community-mark.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** The community's own picture, and its mark until that is there. */
export function CommunityAvatar() {
  const { communityId, control, name } = useCommunityPage();
  const icon = control?.metadata?.icon;
  const picture = useDecryptedImage(isEncryptedImageRef(icon) ? icon : undefined);
  return <ChannelAvatar src={picture ?? communityMark(communityId)} name={name} />;
}
