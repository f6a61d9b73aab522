// Attributes by which the parts of a conversation find each other in the DOM. Use these constants, never the literal
// names; in JSX, spread them: <div {...{ [EVENT_ID]: message.id }}>.

/** The id of the message that an element shows. */
export const EVENT_ID = 'data-event-id';
/** When the message that an element shows disappears, in Unix seconds. */
export const EXPIRES_AT = 'data-expires-at';
/** The key of a row. Scrolling is anchored to such rows: they keep their position while rows above them come and go. */
export const SCROLL_ANCHOR = 'data-scroll-anchor';
/** The text of a message. It keeps its position when the author's name above it appears or disappears. */
export const MESSAGE_TEXT = 'data-message-text';
/** Set on a row once it has been on the screen for two frames. */
export const SETTLED = 'data-settled';
/** A row that can be selected while several messages are being selected. */
export const SELECTABLE_MESSAGE = 'data-selectable-message';
/** The action bar that appears while the pointer is over a message. */
export const MESSAGE_ACTIONS = 'data-message-actions';

/** The body of a message, whose text can be quoted. The next three attributes are set on the same element. */
export const QUOTE_SOURCE = 'data-quote-source';
export const QUOTE_EVENT = 'data-quote-event';
/** Distinguishes two elements that show the same message. */
export const QUOTE_KEY = 'data-quote-key';
/** Present if the message can be answered with a quote. */
export const QUOTE_ENABLED = 'data-quote-enabled';
export const QUOTE_BUTTON = 'data-quote-button';
/** Content of a message that isn't part of its text. */
export const QUOTE_SKIP = 'data-quote-skip';
/** The source text of a rendered formula. */
export const MATH_SOURCE = 'data-math-source';
/** The URL that is copied for a link whose text differs from it. */
export const COPY_URL = 'data-copy-url';
/** Set on elements that a reload removes, so that the last screen doesn't show them either. */
export const UNTIL_RELOAD = 'data-until-reload';
/** The content of a viewer that covers the page. */
export const LIGHTBOX_CONTENT = 'data-lightbox-content';
