/** Posting to a Slack channel what the operator approved, to the letter. */

export interface SlackConnection {
  id: string;
  /** The channel, as the operator named it. */
  label: string;
}

export interface AddSlackConnectorRequest {
  label: string;
  webhookUrl: string;
}

export type SlackConnectorAdded =
  { ok: true; connector: SlackConnection } | { ok: false; message: string };

export type SlackConnectorRemoved = { ok: true } | { ok: false; message: string };

export interface PrepareSlackRequest {
  connectorId: string;
  text: string;
}

export type SlackPrepared =
  | {
      ok: true;
      approvalId: string;
      digest: string;
      /** The text that the channel will show. */
      preview: string;
      connectorLabel: string;
      expiresAt: string;
    }
  | { ok: false; message: string };

export interface SendSlackRequest extends PrepareSlackRequest {
  approvalId: string;
  digest: string;
  boardFolderPath: string;
  taskId?: string;
}

export type SlackSent =
  | { status: "refused"; message: string }
  | {
      /** `unreported`: nobody can say whether it arrived. */
      status: "delivered" | "rejected" | "unreported";
      /** Whether the board's record says what became of it. */
      outcomeRecorded: boolean;
      detail?: string;
    };
