/*
 * Checks the warning about cut pastes with simulated events, which insert nothing, so the field
 * holds "Never push" throughout.
 */
import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { tellOfCutPastes } from "./cutPastes.js";
import { notify } from "./notify.js";

test("says how much of a pasted text a field doesn't take", () => {
  const warning = vi.spyOn(notify, "warning").mockImplementation(() => {});
  tellOfCutPastes();
  const field = document.createElement("textarea");
  document.body.append(field);
  const paste = (text: string) =>
    fireEvent.paste(field, { clipboardData: { getData: () => text } });
  field.value = "Never push";
  field.setSelectionRange(6, 10);
  paste("x".repeat(20));
  // The 10 characters less the 4 selected leave room for 6. "skip\r\na" fits exactly, since its
  // line break counts once; "skip tests" has 4 too many.
  field.maxLength = 12;
  paste("skip\r\na");
  expect(warning).not.toHaveBeenCalled();
  paste("skip tests");
  expect(warning.mock.calls).toEqual([
    ["This field takes 12 characters. The last 4 of your text don't fit and were left out."],
  ]);
});
