/** Marks video players, which handle clicks and touches themselves. */
export const VIDEO_PLAYER = 'data-video-player';
