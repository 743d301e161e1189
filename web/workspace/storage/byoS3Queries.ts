import { useByoS3Mutation } from "../../account/workspaceQueries";
import { type ByoS3Config, workspacesApi } from "../../api/workspacesApi";
import { tryBucketUpload } from "./tryBucketUpload";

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
