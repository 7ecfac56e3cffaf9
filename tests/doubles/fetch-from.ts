import { fetchWithTestBlobs } from "../../main/network/test-blobs.ts";
import type { WorkspaceService } from "./workspace-service/workspace-service.ts";

/** Like `fetch` in a page of the program, which finds the service's blob store. */
export const fetchFrom = ({ blobs }: WorkspaceService): typeof fetch =>
  fetchWithTestBlobs(fetch, blobs);
