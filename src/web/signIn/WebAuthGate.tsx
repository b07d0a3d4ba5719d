import { type ReactNode, useEffect, useRef } from "react";
import { useWebSession, watchWebSession } from "../../account/webSession.js";
import { IsCovered } from "../../components/ui/isCovered.js";
import { WebLoginPage } from "./WebLoginPage.js";

/**
 * Lets in whoever has signed in or works without an account. When a sign-in runs out, the login page
 * covers the work, so that nothing typed is lost.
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
