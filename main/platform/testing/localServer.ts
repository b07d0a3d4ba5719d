import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";

interface LocalServer {
  origin: string;
  close(): void;
}

/** Starts a server that can be reached only from this machine. Port 0 means any free port. */
export async function serveLocally(listener: RequestListener, port = 0): Promise<LocalServer> {
  const server = createServer(listener);
  await new Promise<void>((ready) => server.listen(port, "127.0.0.1", ready));
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
