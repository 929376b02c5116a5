declare module '../../backend/channels' {
  interface Requests {
    // the list of public servers, exactly as an external service has sent it
    'weblist:list-servers': [null, unknown];
  }
}
export {};
