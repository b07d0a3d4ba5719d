import type { AccountSessionDescription } from "../../common/account/account.js";

/** The operator as the rail and the account menu show him. */
export interface OperatorChip {
  name: string;
  /** May be empty. */
  email: string;
  /** Two characters. */
  initials: string;
}

type Session = Pick<AccountSessionDescription, "signedIn" | "email">;

export function operatorIdentity(session: Session | null | undefined): OperatorChip {
  if (session?.email) return chipOf(session.email);
  return { name: session?.signedIn ? "Signed in" : "Local mode", email: "", initials: "OZ" };
}

/** For the web workspace, which stores only the sign-in itself. */
export function webOperatorIdentity(
  email: string | null | undefined,
  hasSession: boolean,
): OperatorChip {
  if (email) return chipOf(email);
  return hasSession
    ? { name: "Signed in", email: "", initials: "OZ" }
    : { name: "Preview", email: "", initials: "PR" };
}

function chipOf(email: string): OperatorChip {
  const name = email.split("@", 1)[0] || email;
  return { name, email, initials: name.slice(0, 2).toUpperCase() };
}
