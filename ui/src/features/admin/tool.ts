import type { Server } from '../../stores/servers';

// The props of a page in the administration window, such as the form for a complaint. `params` are the
// parameters of the window's route.
export interface ToolProps {
  server: Server;
  params: URLSearchParams;
}
