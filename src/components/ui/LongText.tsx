import { memo } from "react";
import "./longText.css";

const PIECE_LENGTH = 2000;

/**
 * Somebody else's text, whole, with its line breaks. It can be a megabyte, so it is laid out in
 * pieces, and those out of sight cost nothing. The element around it limits its height.
 */
export const LongText = memo(function LongText({ text }: { text: string }) {
  if (text.length <= PIECE_LENGTH) return <span className="long-text">{text}</span>;
  return piecesOf(text).map(({ at, piece }) => (
    <span key={at} className="long-text piece">
      {piece}
    </span>
  ));
});

/** They end with a line where they can. */
export function piecesOf(text: string): { at: number; piece: string }[] {
  const pieces: { at: number; piece: string }[] = [];
  for (let at = 0; at < text.length; at += pieces.at(-1)?.piece.length ?? 0) {
    const most = text.slice(at, at + PIECE_LENGTH);
    const lineEnd = at + most.length < text.length ? most.lastIndexOf("\n") + 1 : 0;
    // Half of a pair at the end would be shown as two wrong signs.
    const isSplit = lineEnd === 0 && /[\ud800-\udbff]$/.test(most) && most.length > 1;
    pieces.push({ at, piece: most.slice(0, lineEnd || most.length - Number(isSplit)) });
  }
  return pieces;
}
