import { UserMessageView } from "../components/ui/UserMessageView.js";
import type { GuardNotice } from "./guardSettings.js";

/** What became of a change, at the place where it was made. */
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
