/**
 * Texts by which one part of the product recognises the answer of another. The companion program
 * that writes to the same boards uses the same texts.
 */

/**
 * Begins a warning that the write succeeded and only a later step failed, so that the action isn't
 * repeated.
 */
export const SAVED_PREFIX = "Saved, but ";
/** Replaces `SAVED_PREFIX` in the second and every further warning of one answer. */
export const JOIN_PREFIX = "Also, ";

export const HOLDER_NOT_RUNNING = "holder process is not running";
