import { Banner } from "../components/ui/Banner.js";
import { useFocusOnArrival } from "../lib/useFocusOnArrival.js";

/** Replaces a dialog that closed because its lane has changed. */
export function MovedNotice({ text }: { text: string }) {
  const place = useFocusOnArrival<HTMLParagraphElement>();
  return (
    <Banner role="status">
      <p ref={place} tabIndex={-1}>
        {text}
      </p>
    </Banner>
  );
}
