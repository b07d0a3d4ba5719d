import { useState } from "react";
import { verifyBoundInjection } from "../../board/wendrelClient.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { injectionIdFromVerifyUrl, type VerifyCheckStatus, verifyCheckStatus } from "./receipts.js";

export interface SignatureCheckState {
  /** Null until it was checked. */
  status: VerifyCheckStatus | { kind: "checking" } | null;
  /** Undefined if the address doesn't contain the id of a signed record. */
  check: (() => void) | undefined;
}

/** The result isn't stored, because only a current check can prove that a signature is valid. */
export function useSignatureCheck(verifyUrl: string | undefined): SignatureCheckState {
  const [status, setStatus] = useState<SignatureCheckState["status"]>(null);
  const injectionId = injectionIdFromVerifyUrl(verifyUrl);
  const check = async (id: string) => {
    setStatus({ kind: "checking" });
    setStatus(verifyCheckStatus(await verifyBoundInjection(id)));
  };
  return { status, check: injectionId ? () => void check(injectionId) : undefined };
}

export function invalidSignatureText({
  problem,
  reason,
}: Extract<VerifyCheckStatus, { kind: "invalid" }>): string {
  return `✗ ${problem === "unknown-key" ? "unknown signing key" : "tampered"} · ${reason}`;
}

/** Also pass the record's address as `key`. */
export function SignatureCheck({
  verifyUrl,
  act,
  waiting,
}: {
  verifyUrl: string;
  /** The button's label. */
  act: string;
  waiting: string;
}) {
  const { status, check } = useSignatureCheck(verifyUrl);
  switch (status?.kind) {
    case undefined:
      return check ? <LinkButton onClick={check}>{act}</LinkButton> : null;
    case "checking":
      return <span role="status">{waiting}</span>;
    case "valid":
      return (
        <span className="verified" title={status.reason}>
          Signature checked just now — valid (a fresh check, not a stored state)
        </span>
      );
    case "invalid":
      return <span className="alarm">{invalidSignatureText(status)}</span>;
    case "error":
      return (
        <span className="pending" title={status.message}>
          Verify unavailable — the signed record stands unchecked
        </span>
      );
  }
}
