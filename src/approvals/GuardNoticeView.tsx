import { UserMessageView } from "../components/ui/UserMessageView.js";
import type { GuardNotice } from "./guardSettings.js";

/** Shows the result of a change, next to the control that made it. */
export function GuardNoticeView({
  notice,
  origin,
}: {
  notice: GuardNotice | null;
  origin: string;
}) {
  if (notice?.origin !== origin) return null;
  return <UserMessageView message={notice.message} tone={notice.saved ? "verified" : "alarm"} />;
}
