import { memo } from "react";
import { displayText } from "../../common/lib/displayText.js";
import { LongText } from "../components/ui/LongText.js";

/** The operator rules on these words of others, so nothing in them may be hidden. Their lines stay. */
export const WordsToRuleOn = memo(function WordsToRuleOn({ text }: { text: string }) {
  return <LongText text={text.replace(/[^\n]+/g, displayText)} />;
});
