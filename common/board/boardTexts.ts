/**
 * Sentences, and parts of them, by which another part of the product recognises an answer.
 * The companion program that writes the same boards uses the same words.
 */

/** A write landed, and only a later step failed: the act must not be repeated. */
export const SAVED_PREFIX = "Saved, but ";
/** Takes the place of `SAVED_PREFIX` in every further warning of one answer. */
export const JOIN_PREFIX = "Also, ";

export const HOLDER_NOT_RUNNING = "holder process is not running";
