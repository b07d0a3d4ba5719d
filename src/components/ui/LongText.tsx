import { memo } from "react";
import "./longText.css";

const PIECE_LENGTH = 2000;

/**
 * Displays a text from somebody else completely, with its line breaks. It may be a megabyte long,
 * so it is split into parts, and only visible ones are laid out. The surrounding element must limit
 * the height.
 */
export const LongText = memo(function LongText({ text }: { text: string }) {
  if (text.length <= PIECE_LENGTH) return <span className="long-text">{text}</span>;
  return piecesOf(text).map(({ at, piece }) => (
    <span key={at} className="long-text piece">
      {piece}
    </span>
  ));
});

/** Splits the text at line breaks where possible. */
export function piecesOf(text: string): { at: number; piece: string }[] {
  const pieces: { at: number; piece: string }[] = [];
  for (let at = 0; at < text.length; at += pieces.at(-1)?.piece.length ?? 0) {
    const most = text.slice(at, at + PIECE_LENGTH);
    const lineEnd = at + most.length < text.length ? most.lastIndexOf("\n") + 1 : 0;
    // Never splits a surrogate pair, because both halves would be displayed wrongly.
    const isSplit = lineEnd === 0 && /[\ud800-\udbff]$/.test(most) && most.length > 1;
    pieces.push({ at, piece: most.slice(0, lineEnd || most.length - Number(isSplit)) });
  }
  return pieces;
}
