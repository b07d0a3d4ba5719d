import { Fragment, type ReactNode } from "react";
import { LongText } from "../components/ui/LongText.js";
import { Quote } from "../components/ui/Quote.js";

/** Longer texts are shown without formatting, because each mark would need its own element. */
const MARKED_LENGTH_LIMIT = 20_000;

interface Props {
  text: string;
  /** The text is somebody's own statement, which nobody has verified. */
  spoken: boolean;
}

/** Shows paragraphs. The only formatting is `code` and **bold**. */
export function MarkedText({ text, spoken }: Props) {
  const whole = text.replaceAll("\r\n", "\n").trim();
  const paragraphs: ReactNode[] =
    whole.length > MARKED_LENGTH_LIMIT
      ? [<LongText key="whole" text={whole} />]
      : whole.split(/\n{2,}/).map(withMarks);
  // biome-ignore-start lint/suspicious/noArrayIndexKey: the text never changes in place
  return paragraphs.map((paragraph, at) =>
    spoken ? (
      <Quote claim key={at}>
        {paragraph}
      </Quote>
    ) : (
      <p key={at}>{paragraph}</p>
    ),
  );
  // biome-ignore-end lint/suspicious/noArrayIndexKey: see above
}

const MARK_RE = /`([^`]+)`|\*\*([^*]+)\*\*/g;

function withMarks(paragraph: string): ReactNode {
  const parts: ReactNode[] = [];
  let end = 0;
  for (const { 0: mark, 1: code, 2: bold, index } of paragraph.matchAll(MARK_RE)) {
    parts.push(paragraph.slice(end, index), code ? <code>{code}</code> : <b>{bold}</b>);
    end = index + mark.length;
  }
  parts.push(paragraph.slice(end));
  // biome-ignore lint/suspicious/noArrayIndexKey: the text never changes in place
  return parts.map((part, at) => <Fragment key={at}>{part}</Fragment>);
}
