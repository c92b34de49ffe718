/** Whether there is any network. A browser can't tell whether it will do: only the server's answer shows that. */
export const CheckNetworkConnection = () => navigator.onLine
