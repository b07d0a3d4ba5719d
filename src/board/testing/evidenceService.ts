import { handleEvidenceRequest } from "../../../common/hosted/evidence.js";
import type { EvidenceService } from "../evidenceService.js";

/** An evidence service that answers with this function, for an operator with this token. */
export function playEvidence(
  fetch: typeof globalThis.fetch,
  token: string | null = "token",
): EvidenceService {
  const address = "https://evidence.test/";
  const getToken = async () => token;
  return {
    address,
    tenantId: "",
    ask: (request) => handleEvidenceRequest(request, { address, fetch, getToken }),
  };
}
