import { useWorkspaceMutation, workspaceKey } from "../../account/workspaceQueries";
import { type ByoS3Config, workspacesApi } from "../../api/workspacesApi";
import { tryBucketUpload } from "./tryBucketUpload";

/** For a change or a check of the workspace's own bucket. */
const useByoS3Mutation = <Arguments extends unknown[], Answer>(
  slug: string,
  request: (slug: string, ...args: Arguments) => Promise<Answer>,
) => useWorkspaceMutation(slug, request, [[...workspaceKey(slug), "byos3"]]);

export const useDisconnectByoS3 = (slug: string) => useByoS3Mutation(slug, workspacesApi.disconnectByoS3);

export const useSaveByoS3Config = (slug: string) =>
  useByoS3Mutation(slug, async (_slug, config: ByoS3Config) => {
    await workspacesApi.saveByoS3Config(slug, config);
    return tryBucketUpload(slug);
  });

export const useTestByoS3 = (slug: string) =>
  useByoS3Mutation(slug, async () => {
    const result = await workspacesApi.testByoS3(slug);
    return result.ok ? tryBucketUpload(slug) : result;
  });
