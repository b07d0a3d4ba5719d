import { memo } from "react";
import { displayText } from "../../common/lib/displayText.js";
import { LongText } from "../components/ui/LongText.js";

/**
 * The operator decides about this text from others, so nothing in it may be hidden. Line breaks are
 * kept.
 */
export const WordsToRuleOn = memo(function WordsToRuleOn({ text }: { text: string }) {
  return <LongText text={text.replace(/[^\n]+/g, displayText)} />;
});
