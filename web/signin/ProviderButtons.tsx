import { AuthConnection } from "../stores/vocabulary";
import { Button } from "../ui/Button";
import { ProviderLogo } from "../ui/ProviderLogo";

const PROVIDERS = [
  { connection: AuthConnection.GOOGLE, name: "Google" },
  { connection: AuthConnection.MICROSOFT, name: "Microsoft" },
  { connection: AuthConnection.APPLE, name: "Apple" },
] as const;

interface ProviderButtonsProps {
  onChoose: (connection: AuthConnection) => void;
  disabled?: boolean;
}

export function ProviderButtons({ onChoose, disabled }: ProviderButtonsProps) {
  return (
    <div className="flex flex-col gap-2">
      {PROVIDERS.map(({ connection, name }) => (
        <Button key={connection} variant="outline" disabled={disabled} onClick={() => onChoose(connection)}>
          <ProviderLogo provider={connection} />
          Continue with {name}
        </Button>
      ))}
    </div>
  );
}
