import { MirisLogo } from "../../../scene3d/account/MirisLogo";
import { Badge } from "../../../ui/Badge";
import { IntegrationRow } from "./IntegrationRow";
import type { AppIntegrationRowProps } from "./integrationRows";

export function MirisRow({ integrations, onOpen }: AppIntegrationRowProps) {
  return (
    <IntegrationRow
      icon={<MirisLogo />}
      title={
        <span className="flex items-center gap-1.5">
          Miris
          <Badge variant="secondary" role="img" aria-label="Beta">
            BETA
          </Badge>
        </span>
      }
      subtitle={integrations.mirisSubtitle}
      disabled={integrations.mirisDisabled}
      onClick={() => onOpen(false)}
    />
  );
}
