/** Tells whether there is any network. Whether the server can be reached through it, only its answer shows. */
export const CheckNetworkConnection = () => navigator.onLine
