#include "net/AsyncReceiver.h"

AsyncReceiver::AsyncReceiver(TVkVio& vio, std::function<bool()> arrived)
    : vio_(vio), thread_([&vio, arrived = std::move(arrived)](std::stop_token stop) {
          while (!stop.stop_requested() && vio.WaitForData(-1) && arrived()) {
          }
      }) {}

AsyncReceiver::~AsyncReceiver() {
    thread_.RequestStop();
    vio_.Shutdown();
}
