/*
 * Shows a banner for as long as the lane reports an overdue account change; the lane is the page's
 * own unless a caller passes another.
 */
import { useSyncExternalStore } from "react";
import { Banner } from "../components/ui/Banner.js";
import { pageAccount } from "./accountLane.js";
import "./accountChangeOverdue.css";

/** Tells the operator when signing out takes unusually long. */
export function AccountChangeOverdueAlert({ lane = pageAccount }) {
  // Both functions are passed without their object, so they mustn't rely on `this`.
  const isOverdue = useSyncExternalStore(lane.onAccountChangeOverdue, lane.accountChangeOverdue);
  return isOverdue ? (
    <Banner
      tone="pending"
      role="alert"
      className="account-change-overdue"
      title="Signing out is taking longer than expected."
    >
      <p>If it doesn't finish, quit Ostrand, open it again and sign out again.</p>
    </Banner>
  ) : null;
}
