import { useSsoDomains } from "../../account/workspaceQueries";
import { usePortal } from "../common/portalContext";
import { TabFallback } from "../common/TabFallback";
import { SignInMethodsCard } from "./SignInMethodsCard";
import { SsoDomainsCard } from "./SsoDomainsCard";

export default function WorkspaceAuthenticationPage() {
  const { slug, can } = usePortal();
  const query = useSsoDomains(slug);
  const domains = query.data;
  if (!domains) return <TabFallback query={query} errorTitle="Couldn't load SSO domains" />;
  const canManage = can("settings:manage");
  return (
    <div className="flex flex-col gap-4">
      <SsoDomainsCard slug={slug} domains={domains} canManage={canManage} />
      <SignInMethodsCard
        slug={slug}
        canManage={canManage}
        hasVerifiedDomain={domains.some(({ status }) => status === "verified")}
      />
    </div>
  );
}
