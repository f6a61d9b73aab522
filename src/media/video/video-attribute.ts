/** Marks players of films: what is pressed in them is their own. */
export const VIDEO_PLAYER = 'data-video-player';
