// The least an HTTP server can do: it serves one connection at a time and answers whatever it receives with a fixed
// response. Its rate is what the kernel and the client allow on one connection.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <stdio.h>
#include <sys/socket.h>
#include <unistd.h>

static char const response[] = "HTTP/1.1 200 OK\r\n"
                               "Content-Type: application/json\r\n"
                               "Content-Length: 30\r\n"
                               "\r\n"
                               "{\"ok\":true,\"version\":\"1.0.0\"}\n";

int main(void)
{
    struct sockaddr_in address = { .sin_family = AF_INET, .sin_addr = { htonl(INADDR_LOOPBACK) } };
    socklen_t size = sizeof address;
    int const on = 1;
    int const listener = socket(AF_INET, SOCK_STREAM, 0);
    if (listener < 0 || setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) != 0
        || bind(listener, (struct sockaddr*)&address, size) != 0 || listen(listener, 16) != 0
        || getsockname(listener, (struct sockaddr*)&address, &size) != 0) {
        perror("listen");
        return 1;
    }
    printf("listening on http://127.0.0.1:%d\n", ntohs(address.sin_port));
    fflush(stdout);

    for (int client; (client = accept(listener, NULL, NULL)) >= 0; close(client)) {
        char request[4096];
        while (recv(client, request, sizeof request, 0) > 0)
            send(client, response, sizeof response - 1, MSG_NOSIGNAL);
    }
    perror("accept");
    return 1;
}
