import { useSourceAvailability } from "../../../policy/useSourceAvailability";
import { MirisLogo } from "../../../scene3d/account/MirisLogo";
import { Badge } from "../../../ui/Badge";
import { useMirisConnection } from "../connection/mirisConnection";
import { providerStatusSubtitle } from "../connection/providerStatus";
import { IntegrationRow } from "./IntegrationRow";
import type { AppIntegrationRowProps } from "./integrationRows";

export function MirisRow({ onOpen }: AppIntegrationRowProps) {
  const { miris: option } = useSourceAvailability();
  const connection = useMirisConnection();
  const mirisDisabled = option.status === "disabled";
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
      subtitle={mirisDisabled ? option.reason : providerStatusSubtitle(connection)}
      disabled={mirisDisabled}
      onClick={() => onOpen(connection.authenticated)}
    />
  );
}
