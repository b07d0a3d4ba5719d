import { type ReactNode, useEffect, useRef } from "react";
import { useWebSession, watchWebSession } from "../../account/webSession.js";
import { IsCovered } from "../../components/ui/isCovered.js";
import { WebLoginPage } from "./WebLoginPage.js";

/**
 * Shows the app to everybody who has signed in or works without an account. When a session expires,
 * the login page covers the app instead of replacing it, so that nothing typed is lost.
 */
export function WebAuthGate({ children }: { children: ReactNode }) {
  const { isSignedIn, isLocalMode } = useWebSession();
  useEffect(watchWebSession, []);
  const isIn = isSignedIn || isLocalMode;
  const wasIn = useRef(isIn);
  wasIn.current ||= isIn;
  return (
    <>
      {wasIn.current && (
        <div className="gated" inert={!isIn}>
          <IsCovered value={!isIn}>{children}</IsCovered>
        </div>
      )}
      {!isIn && <WebLoginPage />}
    </>
  );
}
