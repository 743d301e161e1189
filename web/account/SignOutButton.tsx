import { Button } from "../ui/Button";
import { useLogout } from "./useLogout";

export function SignOutButton({ className }: { className?: string }) {
  const { logout, isLoading } = useLogout();
  return (
    <Button
      variant="outline"
      size="sm"
      loading={isLoading}
      className={className}
      onClick={() => void logout()}
    >
      Sign out
    </Button>
  );
}
